// Shows the recording card in one of its states, as the program does, with sound levels and text that move.
//
//     overlay_preview streaming
#include "src/desktop/overlay.h"
#include "src/reader/reader_records.h"
#include "src/transcription/stream_events.h"
#include "tools/gtk_tool.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>

using namespace sorvek;
using namespace std::chrono_literals;

namespace {

constexpr std::array<std::string_view, 7> states { "recording", "transcribing", "processing", "streaming", "notice",
    "live_notice", "reading" };

constexpr std::string_view speech
    = "I wanted to tell you about the meeting this morning. We agreed to move the release by a week, so that the "
      "translations are ready and everybody has tried the new build on their own machine before it goes out.";

class Preview {
public:
    Preview(Shell& shell, std::string_view state)
        : m_shell(shell)
        , m_state(state)
    {
    }

    void begin()
    {
        set_overlay_enabled(true);
        if (m_state == "live_notice")
            show_recording_overlay(m_shell, "streaming"); // Such a notice follows live text.
        if (m_state.ends_with("notice"))
            show_overlay_notice(
                m_shell, { NoticeCode::MicrophoneSilent, NoticeLevel::Warning, NoticeSource::Dictation, {} });
        else
            show_recording_overlay(m_shell, m_state);
        tick();
    }

private:
    void tick()
    {
        if (++m_ticks == 15)
            m_shell.emit_to("recording_overlay", "recording-ready", "null");
        if (m_state == "reading" && m_ticks % 10 == 0)
            emit_typed_event(m_shell, ReaderStatus { ReaderState::Playing, std::string { speech }, 2, 14, 1.25f });
        std::array<float, 16> levels;
        for (std::size_t band = 0; band < levels.size(); ++band)
            levels[band] = std::abs(std::sin(m_ticks / 9.0f + band) * std::sin(m_ticks / 4.0f + 2 * band));
        emit_mic_level(m_shell, levels);
        // Half a second of nothing, then three letters at a time; the last words may still change.
        auto const heard = std::min<std::size_t>(m_ticks > 15 ? (m_ticks - 15) * 3 : 0, speech.size());
        auto const certain = speech.rfind(' ', heard > 15 ? heard - 15 : 0);
        if (m_state == "streaming" && heard > 0 && certain != speech.npos)
            emit_typed_event(m_shell,
                StreamTextEvent { std::string { speech.substr(0, certain) },
                    std::string { speech.substr(certain + 1, heard - certain - 1) } });
        m_next = m_shell.after(33ms, [this] { tick(); });
    }

    Shell& m_shell;
    std::string_view const m_state;
    std::size_t m_ticks = 0;
    Registration m_next;
};

}

int main(int count, char** arguments)
{
    if (count != 2 || std::ranges::find(states, arguments[1]) == states.end()) {
        std::fputs(
            "Usage: overlay_preview recording|transcribing|processing|streaming|notice|live_notice|reading\n", stderr);
        return 2;
    }
    run_gtk_tool([&](Shell& shell) {
        static Preview preview { shell, arguments[1] };
        preview.begin();
    });
}
