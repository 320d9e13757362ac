#include "src/dictation/transcription_hook.h"

#include "libs/base/child.h"
#include "libs/base/foreign_text.h"
#include "libs/base/log.h"
#include "libs/base/text.h"
#include "libs/platform/folders.h"

#include <algorithm>
#include <array>

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

namespace sorvek {

using namespace std::chrono_literals;

namespace {

    constexpr std::size_t longest_output = 16 << 20;

    void make_non_blocking(FileDescriptor const& pipe)
    {
        fcntl(pipe.get(), F_SETFL, fcntl(pipe.get(), F_GETFL) | O_NONBLOCK);
    }

    // All that is there now. Closes the pipe at its end.
    void read_available(FileDescriptor& pipe, std::string& text)
    {
        std::array<char, 65536> buffer {};
        while (pipe && text.size() <= longest_output) {
            auto const count = read(pipe.get(), buffer.data(), buffer.size());
            if (count > 0)
                text.append(buffer.data(), static_cast<std::size_t>(count));
            else if (count < 0 && errno == EAGAIN)
                return;
            else if (count == 0 || errno != EINTR)
                pipe = {};
        }
    }

    // As much as there is room for. Closes the pipe behind the last byte, and when nobody reads any more.
    void write_available(FileDescriptor& pipe, std::string_view& text)
    {
        while (pipe && !text.empty()) {
            auto const count = write(pipe.get(), text.data(), text.size());
            if (count >= 0)
                text.remove_prefix(static_cast<std::size_t>(count));
            else if (errno == EAGAIN)
                return;
            else if (errno != EINTR)
                break;
        }
        pipe = {};
    }

    Result<std::string> run_hook(
        std::filesystem::path const& program, std::string_view text, std::stop_token const& stop, Clock::duration limit)
    {
        using Stream = ChildOptions::Stream;
        auto hook
            = Child::start(program, {}, { .input = Stream::Pipe, .output = Stream::Pipe, .errors = Stream::Pipe });
        if (!hook)
            return std::unexpected(hook.error());
        auto input = hook->take_input(), output = hook->take_output(), errors = hook->take_errors();
        for (auto const* const pipe : { &input, &output, &errors })
            make_non_blocking(*pipe);
        FileDescriptor const stopped { eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK) };
        std::stop_callback const on_stop { stop, [&] { eventfd_write(stopped.get(), 1); } };

        auto const until = Clock::in(limit);
        auto unsent = text;
        std::string answer, complaint;
        std::optional<ExitStatus> status;
        while (!status) {
            if (stop.stop_requested())
                return fail(Error::Kind::Cancelled, "cancelled");
            if (Clock::now() >= until)
                return fail(Error::Kind::TimedOut, "timed out");
            if (answer.size() > longest_output || complaint.size() > longest_output)
                return fail("its output doesn't end");
            pollfd waits[] = { { hook->descriptor(), POLLIN, 0 }, { stopped.get(), POLLIN, 0 },
                { input.get(), POLLOUT, 0 }, { output.get(), POLLIN, 0 }, { errors.get(), POLLIN, 0 } };
            auto const slice = std::chrono::ceil<std::chrono::milliseconds>(
                std::clamp<Clock::duration>(until - Clock::now(), 0s, 1s));
            poll(waits, std::size(waits), static_cast<int>(slice.count()));
            // First: whatever it has written is there by then. Its pipes may stay open, for a helper that it has left.
            status = hook->poll();
            write_available(input, unsent);
            read_available(output, answer);
            read_available(errors, complaint);
        }
        if (!status->success())
            return fail(fmt::format(
                "exited with {}: {}", status->text(), foreign_text(trim(to_valid_utf8(complaint)), { &text, 1 })));
        if (answer.ends_with('\n'))
            answer.pop_back();
        return without_controls(answer);
    }

}

FoundHook find_transcription_hook(Shell& shell)
{
    auto [answer, hook] = make_reply<std::filesystem::path>();
    shell.spawn([answer = std::move(answer)]() mutable {
        auto const data = data_folder();
        std::error_code ignored;
        if (data && is_regular_file(*data / "hooks" / "transcription", ignored))
            answer(*data / "hooks" / "transcription");
    });
    return std::move(hook);
}

std::string apply_transcription_hook(
    std::string text, FoundHook hook, std::stop_token const& stop, Clock::duration limit)
{
    constexpr auto log_target = "tarvo_app_lib::transcription_hook";
    constexpr auto disk_limit = 500ms;
    if (text.empty())
        return text;
    auto const program = hook.wait(Clock::in(disk_limit), stop);
    if (!program) {
        if (program.error() == WaitFailure::TooLate)
            log_warn(log_target, "The disk doesn't say whether there is a transcription hook, using original text");
        return text;
    }
    auto changed = run_hook(*program, text, stop, limit);
    if (changed)
        return std::move(*changed);
    if (changed.error().kind != Error::Kind::Cancelled)
        log_error(log_target, "Transcription hook failed, using original text: {}", changed.error().full_text());
    return text;
}

}
