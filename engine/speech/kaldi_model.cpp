#include "engine/speech/kaldi_model.h"
#include "engine/speech/live_text.h"
#include "engine/speech/loudness.h"
#include "engine/speech/vosk.h"
#include <algorithm>
#include <atomic>
#include <chrono>
#include <future>
#include <malloc.h>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

namespace ostrel {

namespace {

    // The decoder learns the voice while it listens. Hearing the first seconds in advance takes a fifth of the errors
    // away, and makes up for cutting long recordings into parts. More of them gain nothing.
    constexpr std::size_t learned_from = 3 * sample_rate;
    constexpr std::size_t first_word_takes = sample_rate; // until it is in the live text
    constexpr int most_threads = 4;                       // more of them gain nothing: they wait for memory

    using Clock = std::chrono::steady_clock;
    float ms_since(Clock::time_point start)
    {
        return std::chrono::duration<float, std::milli>(Clock::now() - start).count();
    }

    constexpr std::int64_t to_ms(std::size_t samples)
    {
        return static_cast<std::int64_t>(samples * 1000 / sample_rate);
    }

    // Hears a recording again from where somebody began to speak, while the rest comes in.
    class SecondHearing {
    public:
        // Learns the voice from these samples before it hears them for their text.
        SecondHearing(Vosk const& vosk, SharedVoskModel model, std::vector<float> start, std::int64_t start_ms)
            : m_waiting(start)
            , m_work(std::async(
                  std::launch::async, [this, &vosk, model = std::move(model), start = std::move(start), start_ms] {
                      m_listener = std::make_unique<VoskListener>(vosk, model);
                      for (std::span<float const> rest = start; !rest.empty() && !m_must_end;) {
                          auto const now = rest.first(std::min(rest.size(), most_at_once));
                          m_listener->hear(now, 1);
                          rest = rest.subspan(now.size());
                      }
                      if (m_must_end)
                          return;
                      m_listener->finish();
                      m_listener->forget_text(start_ms);
                      m_knows_voice = true;
                      while (hear_next()) { }
                  }))
        {
        }
        ~SecondHearing() { m_must_end = true; } // Then the future waits for it.

        // False once it has heard everything: then it has ended, and the samples are for whoever takes its listener.
        bool feed(std::span<float const> samples)
        {
            std::lock_guard const lock(m_mutex);
            if (!m_has_caught_up)
                m_waiting.insert(m_waiting.end(), samples.begin(), samples.end());
            return !m_has_caught_up;
        }

        struct Heard {
            std::unique_ptr<VoskListener> listener; // null if it doesn't know the voice yet
            std::vector<float> rest;                // what it hasn't heard
        };
        Heard end()
        {
            m_must_end = true;
            m_work.get();
            return { m_knows_voice ? std::move(m_listener) : nullptr, std::move(m_waiting) };
        }

    private:
        static constexpr std::size_t most_at_once = sample_rate / 2; // 60 ms of work

        bool hear_next()
        {
            std::vector<float> now;
            {
                std::lock_guard const lock(m_mutex);
                m_has_caught_up = m_waiting.empty();
                if (m_has_caught_up || m_must_end)
                    return false;
                auto const end
                    = m_waiting.begin() + static_cast<std::ptrdiff_t>(std::min(m_waiting.size(), most_at_once));
                now.assign(m_waiting.begin(), end);
                m_waiting.erase(m_waiting.begin(), end);
            }
            m_listener->hear(now, 1);
            return true;
        }

        std::atomic<bool> m_must_end = false;
        std::atomic<bool> m_knows_voice = false;
        std::mutex m_mutex;
        std::vector<float> m_waiting;
        bool m_has_caught_up = false;
        std::unique_ptr<VoskListener> m_listener;
        std::future<void> m_work; // goes first
    };

    // One listener gives text at once. As soon as there is enough to learn the voice from, a second one begins anew,
    // and takes the first one's place when it has heard as much. So the end of a recording leaves little to do.
    class LiveKaldi : public LiveSpeech {
    public:
        LiveKaldi(Vosk const& vosk, SharedVoskModel model, LiveOptions const& options)
            : m_vosk(vosk)
            , m_model(std::move(model))
            , m_listener(std::make_unique<VoskListener>(vosk, m_model))
            , m_run(options.run)
            , m_writer(options)
        {
        }

        Result<> feed(std::span<float const> samples) override
        {
            m_heard += samples.size();
            m_waiting.insert(m_waiting.end(), samples.begin(), samples.end());
            hear_whole_frames();
            take_closed_utterances(m_listener->utterances());
            auto const current = m_listener->current();
            m_writer.revise(current);
            if (!m_knows_voice && !m_second)
                prepare_second_hearing(!m_listener->utterances().empty() || !current.empty());
            return {};
        }

        LiveText const& text() const override { return m_writer.text(); }

        Result<Transcript> finish() override
        {
            auto const started = Clock::now();
            if (!m_knows_voice)
                m_start.insert(m_start.end(), m_waiting.begin(), m_waiting.end());
            for (auto& sample : m_waiting)
                sample *= m_gain;
            hear(m_waiting);
            if (m_second)
                end_second_hearing();
            auto utterances = m_listener->finish();
            take_closed_utterances(utterances);
            m_writer.end(to_ms(m_heard));
            if (!m_knows_voice && !utterances.empty()) {
                m_listener->forget_text(m_start_ms);
                m_listener->hear(m_start, speech_gain(frame_powers(m_start)));
                utterances = m_listener->finish();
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
            if (!m_knows_voice)
                m_start.insert(m_start.end(), ready.begin(), ready.end());
            auto const powers = frame_powers(ready);
            for (std::size_t i = 0; i < whole; ++i) {
                if (i % loudness_frame == 0)
                    m_gain = m_level.next_gain(powers[i / loudness_frame]);
                ready[i] *= m_gain;
            }
            hear(ready);
            m_waiting.erase(m_waiting.begin(), m_waiting.begin() + static_cast<std::ptrdiff_t>(whole));
        }
        void hear(std::span<float const> levelled)
        {
            if (m_second && !m_second->feed(levelled))
                end_second_hearing();
            m_listener->hear(levelled, 1);
        }

        void prepare_second_hearing(bool has_begun)
        {
            if (!has_begun) {
                // A first word may be on its way. What lies further back is silence.
                if (m_start.size() > 2 * learned_from) {
                    auto const silence = m_start.size() - learned_from;
                    m_start.erase(m_start.begin(), m_start.begin() + static_cast<std::ptrdiff_t>(silence));
                    m_start_ms += to_ms(silence);
                }
                m_begun_at = m_heard;
            } else if (m_heard - m_begun_at >= learned_from - first_word_takes) {
                auto start = m_start;
                auto const gain = speech_gain(frame_powers(start));
                for (auto& sample : start)
                    sample *= gain;
                m_second.emplace(m_vosk, m_model, std::move(start), m_start_ms);
            }
        }
        void end_second_hearing()
        {
            auto second = m_second->end();
            m_second.reset();
            if (!second.listener)
                return;
            m_listener = std::move(second.listener);
            m_listener->hear(second.rest, 1);
            m_knows_voice = true;
            m_start = {};
            // What the first one has closed is written already.
            m_n_closed = static_cast<std::size_t>(std::ranges::count_if(m_listener->utterances(),
                [&](Utterance const& utterance) { return utterance.back().t1_ms <= m_closed_ms; }));
        }

        void take_closed_utterances(std::span<Utterance const> all)
        {
            m_closed_ms = m_listener->closed_ms();
            m_writer.close(all.subspan(m_n_closed), m_closed_ms);
            m_n_closed = all.size();
        }

        Vosk const& m_vosk;
        SharedVoskModel m_model;
        std::unique_ptr<VoskListener> m_listener;
        RunOptions m_run;
        LiveTextWriter m_writer;
        LiveLevel m_level;
        float m_gain = 1;
        std::size_t m_n_closed = 0;
        std::int64_t m_closed_ms = 0;
        std::size_t m_heard = 0;      // samples
        std::vector<float> m_waiting; // less than 20 ms that wait for more

        bool m_knows_voice = false;
        // Until then: the recording from shortly before its first word.
        std::vector<float> m_start;
        std::int64_t m_start_ms = 0;
        std::size_t m_begun_at = 0; // samples
        std::optional<SecondHearing> m_second;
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
            listener.hear(samples.first(std::min(samples.size(), learned_from)), gain);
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
