#include "engine/speech/kaldi_model.h"
#include "engine/speech/live_text.h"
#include "engine/speech/loudness.h"
#include "engine/speech/vosk.h"
#include <algorithm>
#include <atomic>
#include <chrono>
#include <future>
#include <malloc.h>
#include <thread>

namespace ostrel {

namespace {

    // The decoder learns the voice while it listens. Hearing the first seconds in advance takes a fifth of the errors
    // away, and makes up for cutting long recordings into parts.
    constexpr std::size_t heard_in_advance = 10 * sample_rate;
    constexpr int most_threads = 4; // more of them gain nothing: they wait for memory

    using Clock = std::chrono::steady_clock;
    float ms_since(Clock::time_point start)
    {
        return std::chrono::duration<float, std::milli>(Clock::now() - start).count();
    }

    class LiveKaldi : public LiveSpeech {
    public:
        LiveKaldi(Vosk const& vosk, SharedVoskModel model, LiveOptions const& options)
            : m_listener(vosk, std::move(model))
            , m_run(options.run)
            , m_writer(options)
        {
        }

        Result<> feed(std::span<float const> samples) override
        {
            m_heard += samples.size();
            auto const of_the_start = std::min(samples.size(), heard_in_advance - m_start.size());
            m_start.insert(m_start.end(), samples.begin(), samples.begin() + static_cast<std::ptrdiff_t>(of_the_start));
            m_waiting.insert(m_waiting.end(), samples.begin(), samples.end());
            hear_whole_frames();
            take_closed_utterances(m_listener.utterances());
            m_writer.revise(m_listener.current());
            return {};
        }

        LiveText const& text() const override { return m_writer.text(); }

        Result<Transcript> finish() override
        {
            auto const started = Clock::now();
            m_listener.hear(m_waiting, m_gain);
            auto utterances = m_listener.finish();
            take_closed_utterances(utterances);
            m_writer.end(static_cast<std::int64_t>(m_heard * 1000 / sample_rate));
            if (m_heard <= heard_in_advance)
                m_n_start = utterances.size();
            else
                m_start.resize(m_start_length);
            if (m_n_start > 0) {
                // The first seconds were heard without knowing the voice: the second time it understands them better.
                m_listener.forget_text();
                m_listener.hear(m_start, speech_gain(frame_powers(m_start)));
                auto const better = m_listener.finish();
                utterances.erase(utterances.begin(), utterances.begin() + static_cast<std::ptrdiff_t>(m_n_start));
                utterances.insert(utterances.begin(), better.begin(), better.end());
            }
            auto transcript = write_transcript(utterances, m_run);
            transcript.decode_ms = ms_since(started);
            return transcript;
        }

    private:
        void hear_whole_frames()
        {
            auto const whole = m_waiting.size() / loudness_frame * loudness_frame;
            std::span const ready(m_waiting.data(), whole);
            auto const powers = frame_powers(ready);
            for (std::size_t i = 0; i < whole; ++i) {
                if (i % loudness_frame == 0)
                    m_gain = m_level.next_gain(powers[i / loudness_frame]);
                ready[i] *= m_gain;
            }
            m_listener.hear(ready, 1);
            m_waiting.erase(m_waiting.begin(), m_waiting.begin() + static_cast<std::ptrdiff_t>(whole));
        }
        void take_closed_utterances(std::span<Utterance const> all)
        {
            m_writer.close(all.subspan(m_n_closed), m_listener.closed_ms());
            m_n_closed = all.size();
            auto const closed = static_cast<std::size_t>(m_listener.closed_ms()) * sample_rate / 1000;
            if (closed <= m_start.size()) {
                m_n_start = m_n_closed;
                m_start_length = closed;
            }
        }

        VoskListener m_listener;
        RunOptions m_run;
        LiveTextWriter m_writer;
        LiveLevel m_level;
        float m_gain = 1;
        std::size_t m_n_closed = 0;
        std::size_t m_heard = 0;      // samples
        std::vector<float> m_waiting; // less than 20 ms that wait for more
        // The first seconds, which are heard again at the end: all of a short recording, else up to a pause.
        std::vector<float> m_start;
        std::size_t m_start_length = 0;
        std::size_t m_n_start = 0; // utterances
    };

    class KaldiModel : public SpeechModel {
    public:
        KaldiModel(Vosk const& vosk, SharedVoskModel model)
            : m_vosk(vosk)
            , m_model(std::move(model))
        {
        }

        Result<Transcript> transcribe(std::span<float const> samples, RunOptions const& options, int n_threads) override
        {
            auto const started = Clock::now();
            auto const powers = frame_powers(samples);
            auto const gain = speech_gain(powers);
            std::vector<Utterance> utterances;
            if (gain > 0)
                utterances = hear_all(samples, gain, part_starts(powers, threads_for(n_threads)), n_threads);
            auto transcript = write_transcript(utterances, options);
            transcript.decode_ms = ms_since(started);
            return transcript;
        }

        Result<std::unique_ptr<LiveSpeech>> listen(LiveOptions const& options) override
        {
            return std::make_unique<LiveKaldi>(m_vosk, m_model, options);
        }

    private:
        static std::size_t threads_for(int wanted)
        {
            auto const available = std::max(1u, std::thread::hardware_concurrency());
            return wanted > 0 ? static_cast<std::size_t>(wanted) : std::min<std::size_t>(most_threads, available);
        }

        std::vector<Utterance> hear_part(
            std::span<float const> samples, std::size_t start, std::size_t end, float gain) const
        {
            VoskListener listener(m_vosk, m_model);
            listener.hear(samples.first(std::min(samples.size(), heard_in_advance)), gain);
            listener.finish();
            listener.forget_text();
            listener.hear(samples.subspan(start, end - start), gain);
            return listener.finish();
        }

        std::vector<Utterance> hear_all(
            std::span<float const> samples, float gain, std::vector<std::size_t> const& starts, int n_threads) const
        {
            std::vector<std::vector<Utterance>> heard(starts.size());
            std::atomic<std::size_t> next = 0;
            auto const work = [&] {
                for (std::size_t i; (i = next++) < starts.size();) {
                    auto const end = i + 1 < starts.size() ? starts[i + 1] : samples.size();
                    heard[i] = hear_part(samples, starts[i], end, gain);
                    malloc_trim(0); // Else an hour of speech would keep 100 MB more.
                }
            };
            std::vector<std::future<void>> others;
            for (std::size_t i = 1; i < std::min(starts.size(), threads_for(n_threads)); ++i)
                others.push_back(std::async(std::launch::async, work));
            work();
            for (auto& other : others)
                other.get();

            std::vector<Utterance> utterances;
            for (std::size_t i = 0; i < starts.size(); ++i) {
                for (auto& utterance : heard[i]) {
                    for (auto& word : utterance) {
                        word.t0_ms += static_cast<std::int64_t>(starts[i] * 1000 / sample_rate);
                        word.t1_ms += static_cast<std::int64_t>(starts[i] * 1000 / sample_rate);
                    }
                    utterances.push_back(std::move(utterance));
                }
            }
            return utterances;
        }

        Vosk const& m_vosk;
        SharedVoskModel m_model;
    };

}

Result<std::unique_ptr<SpeechModel>> load_kaldi_model(ModelFile& file)
{
    auto model = load_vosk_model(file);
    if (!model)
        return std::unexpected(model.error());
    auto const vosk = Vosk::get();
    // The first recogniser has to unfold its graph, which the first dictation would wait for.
    VoskListener warm_up(**vosk, *model);
    warm_up.hear(std::vector<float>(sample_rate), 1);
    warm_up.finish();
    return std::make_unique<KaldiModel>(**vosk, std::move(*model));
}

}
