#include "engine/speech/vosk.h"
#include "engine/library.h"
#include "engine/speech/loudness.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <fcntl.h>
#include <fmt/format.h>
#include <mutex>
#include <nlohmann/json.hpp>
#include <optional>
#include <sys/mman.h>
#include <unistd.h>

namespace ostrel {

namespace {

    // The decoder wants a folder of files. There is one beside the engine, made with it, in which each file is a link
    // to /proc/self/fd/N. The parts of a model go into memory under these numbers, so nothing is written to a disk.
    // Only names that are in that folder are ever taken from a model file.
    struct Part {
        std::string name;
        int descriptor;
    };

    Result<std::vector<Part>> parts_in(std::filesystem::path const& folder)
    {
        std::error_code error;
        std::vector<Part> parts;
        for (std::filesystem::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
             entry.increment(error))
            if (entry->is_symlink(error))
                parts.push_back(
                    { std::filesystem::relative(entry->path().parent_path(), folder, error) / entry->path().filename(),
                        std::atoi(std::filesystem::read_symlink(entry->path(), error).filename().c_str()) });
        if (error || parts.empty())
            return fail(OSTREL_UNKNOWN_FAMILY, fmt::format("the engine lacks its folder {}", folder.string()));
        return parts;
    }

    class Descriptors {
    public:
        ~Descriptors()
        {
            for (auto const descriptor : m_open)
                close(descriptor);
        }
        // A new file in memory with exactly this number.
        Result<int> create(int number)
        {
            if (fcntl(number, F_GETFD) != -1)
                return fail(OSTREL_INTERNAL_ERROR, "the process has too many open files to load a model");
            int const created = memfd_create("model", MFD_CLOEXEC);
            if (created < 0)
                return fail(OSTREL_OUT_OF_MEMORY);
            int const numbered = dup3(created, number, O_CLOEXEC);
            close(created);
            if (numbered < 0)
                return fail(OSTREL_INTERNAL_ERROR, "the process may not open enough files to load a model");
            m_open.push_back(numbered);
            return numbered;
        }

    private:
        std::vector<int> m_open;
    };

    bool write_all(int descriptor, std::span<char const> bytes)
    {
        while (!bytes.empty()) {
            auto const written = write(descriptor, bytes.data(), bytes.size());
            if (written < 0)
                return false;
            bytes = bytes.subspan(static_cast<std::size_t>(written));
        }
        return true;
    }

    constexpr std::size_t piece = sample_rate / 5; // how often the decoder looks for the end of an utterance
    constexpr std::size_t closing_silence = sample_rate * 7 / 10;
    constexpr float noise_level = 16;
    constexpr std::int64_t most_heard_by_a_spare = 3 * 60 * sample_rate;

}

Result<Vosk const*> Vosk::get()
{
    static std::mutex mutex;
    static std::optional<Vosk> vosk;
    std::lock_guard const lock(mutex);
    if (vosk)
        return &*vosk;
    auto const library = Library::open("libvosk.so");
    if (!library)
        return std::unexpected(library.error());
    Vosk found {};
    bool complete = true;
    auto const bind = [&]<typename Signature>(Signature*& function, char const* name) {
        function = library->function<Signature>(name);
        complete = complete && function;
    };
    bind(found.model_new, "vosk_model_new");
    bind(found.model_free, "vosk_model_free");
    bind(found.recognizer_new, "vosk_recognizer_new");
    bind(found.recognizer_free, "vosk_recognizer_free");
    bind(found.set_words, "vosk_recognizer_set_words");
    bind(found.set_partial_words, "vosk_recognizer_set_partial_words");
    bind(found.accept_waveform, "vosk_recognizer_accept_waveform_f");
    bind(found.result, "vosk_recognizer_result");
    bind(found.partial_result, "vosk_recognizer_partial_result");
    bind(found.final_result, "vosk_recognizer_final_result");
    bind(found.set_log_level, "vosk_set_log_level");
    if (!complete)
        return fail(OSTREL_UNKNOWN_FAMILY, "the engine's library libvosk.so is of another version");
    found.set_log_level(-1); // It prints what it hears.
    vosk = found;
    return &*vosk;
}

Result<SharedVoskModel> load_vosk_model(ModelFile& file)
{
    auto const vosk = Vosk::get();
    if (!vosk)
        return std::unexpected(vosk.error());

    static std::mutex one_load_at_a_time; // The numbers are the same for every model.
    std::lock_guard const lock(one_load_at_a_time);
    auto const folder = library_folder() / "vosk-model";
    auto const parts = parts_in(folder);
    if (!parts)
        return std::unexpected(parts.error());
    Descriptors descriptors;
    for (auto const& [name, number] : *parts) {
        auto const descriptor = descriptors.create(number);
        if (!descriptor)
            return std::unexpected(descriptor.error());
        auto const copied = file.read_part(name, [&](std::span<char const> bytes) -> Result<> {
            if (!write_all(*descriptor, bytes))
                return fail(OSTREL_OUT_OF_MEMORY);
            return {};
        });
        if (!copied)
            return std::unexpected(copied.error());
    }
    auto* const model = (*vosk)->model_new(folder.c_str());
    if (!model)
        return fail(OSTREL_DAMAGED_FILE, "the recogniser refuses the model");
    return std::make_shared<LoadedVoskModel>(**vosk, model);
}

LoadedVoskModel::LoadedVoskModel(Vosk const& vosk, VoskModel* model)
    : m_vosk(vosk)
    , m_model(model, vosk.model_free)
{
}

Recognizer LoadedVoskModel::take_recognizer()
{
    {
        std::lock_guard const lock(m_mutex);
        if (m_spare.handle)
            return std::exchange(m_spare, {});
    }
    Recognizer made { { m_vosk.recognizer_new(m_model.get(), sample_rate), m_vosk.recognizer_free } };
    if (!made.handle)
        throw std::bad_alloc();
    m_vosk.set_words(made.handle.get(), 1);
    m_vosk.set_partial_words(made.handle.get(), 1);
    return made;
}

void LoadedVoskModel::give_back(Recognizer used)
{
    if (used.samples_heard > most_heard_by_a_spare)
        return; // What it keeps of the language grows with all that it hears.
    // Only an utterance that has begun can be ended for good.
    std::vector<float> const silence(sample_rate / 10);
    m_vosk.accept_waveform(used.handle.get(), silence.data(), static_cast<int>(silence.size()));
    m_vosk.final_result(used.handle.get());
    used.samples_heard += static_cast<std::int64_t>(silence.size());
    std::lock_guard const lock(m_mutex);
    if (!m_spare.handle)
        m_spare = std::move(used);
}

VoskListener::VoskListener(Vosk const& vosk, SharedVoskModel model)
    : m_vosk(vosk)
    , m_model(std::move(model))
    , m_recognizer(m_model->take_recognizer())
    , m_text_start(heard_ms())
{
}

VoskListener::~VoskListener() { m_model->give_back(std::move(m_recognizer)); }

void VoskListener::hear(std::span<float const> samples, float gain)
{
    while (!samples.empty()) {
        auto const now = samples.first(std::min(piece, samples.size()));
        samples = samples.subspan(now.size());
        m_buffer.resize(now.size());
        // The decoder takes floats, but of the range of 16-bit numbers.
        // Exact silence isn't what it learned from: without a little noise it mishears the words after it.
        constexpr auto middle = static_cast<float>(std::minstd_rand::max() / 2);
        std::ranges::transform(now, m_buffer.begin(), [&](float s) {
            auto const noise = (static_cast<float>(m_noise()) / middle - 1) * noise_level;
            return std::clamp(s * gain, -1.f, 1.f) * 32767.f + noise;
        });
        m_recognizer.samples_heard += static_cast<std::int64_t>(now.size());
        if (m_vosk.accept_waveform(m_recognizer.handle.get(), m_buffer.data(), static_cast<int>(now.size())) != 0)
            close_utterance();
    }
}

std::vector<Utterance> VoskListener::finish()
{
    std::vector<float> const silence(closing_silence);
    hear(silence, 1);
    close_utterance();
    return std::exchange(m_utterances, {});
}

void VoskListener::forget_text(std::int64_t now_ms)
{
    m_utterances.clear();
    m_text_start = heard_ms() - now_ms;
    m_closed_ms = now_ms;
}

Utterance VoskListener::current() const
{
    return parse(m_vosk.partial_result(m_recognizer.handle.get()), "partial_result");
}

void VoskListener::close_utterance()
{
    if (auto utterance = parse(m_vosk.result(m_recognizer.handle.get()), "result"); !utterance.empty())
        m_utterances.push_back(std::move(utterance));
    m_closed_ms = heard_ms() - m_text_start;
}

Utterance VoskListener::parse(char const* json, char const* list) const
{
    Utterance utterance;
    auto const parsed = nlohmann::json::parse(json, nullptr, false);
    if (!parsed.is_object() || !parsed.contains(list))
        return utterance;
    for (auto const& word : parsed[list]) {
        auto text = word.value("word", "");
        if (text.empty() || text.front() == '[' || text.front() == '<') // noises, and words that it doesn't know
            continue;
        auto const time = [&](char const* key) {
            return std::max<std::int64_t>(0, std::llround(word.value(key, 0.0) * 1000) - m_text_start);
        };
        utterance.push_back({ std::move(text), time("start"), time("end") });
    }
    return utterance;
}

std::int64_t VoskListener::heard_ms() const
{
    return m_recognizer.samples_heard * 1000 / static_cast<std::int64_t>(sample_rate);
}

}
