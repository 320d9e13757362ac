/*
 * Cuts a recording into chunks, preferably in the middle of pauses. push() and finish() run
 * plan(), which turns the detector's probabilities into speech segments, those into pauses and
 * those into cuts; next() hands out the settled chunks in order. The buffer holds taken, planned
 * and pending samples, in this order, with m_taken and m_planned as the borders. Cuts and m_begin
 * count from the recording's beginning instead, so they stay valid when the buffer's front is
 * erased.
 */
#include "src/voice_activity/chunking.h"

#include "libs/base/log.h"
#include "libs/base/speech.h"

#include <algorithm>

namespace sorvek {

namespace {

    constexpr std::string_view log_target = "tarvo_app_lib::audio_toolkit::chunking";

    constexpr std::size_t one_second = speech_rate;
    constexpr std::size_t longest_chunk = 40 * one_second;
    constexpr std::size_t shortest_chunk = 5 * one_second; // also what a cut should leave

    constexpr float speech_onset = 0.5F;
    constexpr float silence_limit = 0.35F;          // What lies between the two changes nothing.
    constexpr std::size_t shortest_silence = 1'600; // A shorter one belongs to the speech around it.
    constexpr std::size_t shortest_speech = 4'000;  // A click or a cough is no longer.
    constexpr std::size_t padding = 480;            // Words begin and end quietly.

    // Long pauses are good, and so are chunks of about 30 seconds.
    double score(SpeechPause const& pause, std::size_t begin)
    {
        auto const length = speech_seconds(pause.mid - begin);
        // A pause of 0.5 seconds at 25 seconds scores 0.5 - 0.25 = 0.25, one of a second at 35
        // seconds 1 - 0.5 = 0.5. More than a second of pause earns nothing extra.
        return std::min(pause.seconds, 1.0) - (length > 30 ? (length - 30) * 0.1 : (30 - length) * 0.05);
    }

}

void ChunkPlanner::push(std::span<float const> samples)
{
    // Samples handed out leave the buffer here, not in next(). m_planned counts from the buffer's
    // front, so it must shrink by the same amount.
    m_audio.erase(m_audio.begin(), m_audio.begin() + static_cast<std::ptrdiff_t>(m_taken));
    m_planned -= std::exchange(m_taken, 0);
    m_audio.insert(m_audio.end(), samples.begin(), samples.end());
    plan(false);
}

void ChunkPlanner::finish()
{
    plan(true);
    // The audio and the lengths stay, because next() still has to hand them out. The probabilities
    // and m_begin must go back to zero together: analyse_speech() subtracts one position from the
    // other.
    m_detector.reset();
    m_probabilities.clear();
    m_vad_failed = false;
    m_begin = 0;
}

std::optional<std::vector<float>> ChunkPlanner::next()
{
    if (m_lengths.empty())
        return {};
    auto const begin = m_audio.begin() + static_cast<std::ptrdiff_t>(m_taken);
    auto const length = m_lengths.front();
    m_lengths.pop_front();
    m_taken += length;
    return std::vector<float> { begin, begin + static_cast<std::ptrdiff_t>(length) };
}

void ChunkPlanner::plan(bool is_all)
{
    auto const pending = std::span<float const> { m_audio }.subspan(m_planned);
    auto const end = m_begin + pending.size();
    auto cuts = choose_cuts(pending, is_all);
    // The last chunk takes whatever the cuts leave. An empty recording has m_begin equal to the
    // end and gets no chunk.
    if (is_all && (cuts.empty() ? m_begin : cuts.back()) < end)
        cuts.push_back(end);
    for (auto const cut : cuts) {
        log_debug(log_target, "Long-form chunk: {:.1f}-{:.1f}s", speech_seconds(m_begin), speech_seconds(cut));
        m_lengths.push_back(cut - m_begin);
        m_planned += cut - m_begin;
        m_begin = cut;
    }
}

std::vector<std::size_t> ChunkPlanner::choose_cuts(std::span<float const> pending, bool is_all)
{
    // Before the end is known, enough must be left for another chunk.
    auto const rest = is_all ? longest_chunk : longest_chunk + shortest_chunk;
    if (m_vad_failed || pending.size() <= rest)
        return {};
    auto const end = analyse_speech(pending, is_all);
    if (!end) {
        log_warn(log_target, "Voice activity detection failed at {:.1f}s; decoding the rest in one piece: {}",
            speech_seconds(m_begin + pending.size()), end.error().full_text());
        // Keeps later pushes from trying again; finish() clears it, so the next recording gets a
        // new attempt.
        m_vad_failed = true;
        return {};
    }
    auto const segments = speech_segments(m_probabilities, m_detector->frame_size(), *end);
    // Nobody knows yet how long a pause gets that is still going on.
    if (!is_all && (segments.empty() || segments.back().end != *end))
        return {};
    return choose_cut_points(speech_pauses(segments, *end), m_begin, *end, rest);
}

// Each sample goes through the detector once. Returns the end of what it has heard.
Result<std::size_t> ChunkPlanner::analyse_speech(std::span<float const> pending, bool is_all)
{
    if (!m_detector) {
        auto detector = m_create_detector();
        if (!detector)
            return std::unexpected(detector.error());
        m_detector = std::move(*detector);
    }
    auto const frame_size = m_detector->frame_size();
    auto const hear = [&](std::span<float const> frames) -> Result<> {
        auto const probabilities = m_detector->speech_probabilities(frames);
        if (!probabilities)
            return std::unexpected(probabilities.error());
        m_probabilities.insert(m_probabilities.end(), probabilities->begin(), probabilities->end());
        return {};
    };

    // Skips what was heard in earlier calls: after 1000 frames of 256 samples and a cut at 200000,
    // the first 56000 pending samples are known. This can't go below zero, since cuts lie within
    // what was heard. Samples short of a whole frame wait for the next call.
    auto const unheard = pending.subspan(m_probabilities.size() * frame_size - m_begin);
    auto const whole_frames = unheard.first(unheard.size() / frame_size * frame_size);
    if (auto const heard = hear(whole_frames); !heard)
        return std::unexpected(heard.error());
    if (!is_all || whole_frames.size() == unheard.size())
        return m_probabilities.size() * frame_size;

    std::vector<float> last_frame { unheard.begin() + static_cast<std::ptrdiff_t>(whole_frames.size()), unheard.end() };
    // Fills the last frame with zeros. The true end is returned, so the filling doesn't count as
    // audio.
    last_frame.resize(frame_size);
    if (auto const heard = hear(last_frame); !heard)
        return std::unexpected(heard.error());
    return m_begin + pending.size();
}

// Walks through the frames with two thresholds: speech starts at the upper one and ends only after
// enough silence under the lower one. Padding comes last, so it doesn't help a short sound over
// the minimum length.
std::vector<SpeechSegment> speech_segments(
    std::span<float const> probabilities, std::size_t frame_size, std::size_t end)
{
    std::vector<SpeechSegment> segments;
    std::optional<std::size_t> speech_start;
    std::optional<std::size_t> silence_start; // within speech
    auto const end_speech = [&](std::size_t speech_end) {
        if (speech_end - *speech_start > shortest_speech)
            segments.push_back({ *speech_start, speech_end });
        speech_start.reset();
    };
    for (std::size_t i = 0; i < probabilities.size(); ++i) {
        auto const position = i * frame_size;
        if (probabilities[i] >= speech_onset) {
            speech_start = speech_start.value_or(position);
            silence_start.reset();
        } else if (probabilities[i] < silence_limit && speech_start) {
            silence_start = silence_start.value_or(position);
            // Measures from the start of the first silent frame to the start of this one. With 256
            // samples a frame, the eighth silent frame is the first to end speech: 7 * 256 = 1792.
            if (position - *silence_start >= shortest_silence)
                end_speech(*std::exchange(silence_start, std::nullopt));
        }
    }
    // Speech still open runs to the very end, short silence included. choose_cuts() recognises
    // ongoing speech by this.
    if (speech_start)
        end_speech(end);
    if (segments.empty())
        return segments;

    // The minimum keeps the unsigned start from wrapping around when speech begins near zero.
    segments.front().start -= std::min(padding, segments.front().start);
    segments.back().end = std::min(segments.back().end + padding, end);
    for (std::size_t i = 1; i < segments.size(); ++i) {
        // Each side gets at most half the gap, so neighbours can't overlap. A gap of 2048 samples
        // gives 480 to each and keeps a pause of 1088.
        auto const share = std::min(segments[i].start - segments[i - 1].end, 2 * padding) / 2;
        segments[i - 1].end += share;
        segments[i].start -= share;
    }
    return segments;
}

// Collects the gaps before, between and after the segments and leaves out empty ones. Without
// segments, 60 seconds are one pause with its middle at 30.
std::vector<SpeechPause> speech_pauses(std::span<SpeechSegment const> segments, std::size_t end)
{
    std::vector<SpeechPause> pauses;
    std::size_t pause_start = 0;
    auto const end_pause = [&](std::size_t pause_end) {
        if (pause_end > pause_start)
            pauses.push_back({ (pause_start + pause_end) / 2, speech_seconds(pause_end - pause_start) });
    };
    for (auto const& segment : segments) {
        end_pause(segment.start);
        pause_start = segment.end;
    }
    end_pause(end);
    return pauses;
}

std::vector<std::size_t> choose_cut_points(
    std::span<SpeechPause const> pauses, std::size_t begin, std::size_t end, std::size_t rest)
{
    std::vector<std::size_t> cuts;
    while (end - begin > rest) {
        // The binary searches need the pauses in ascending order, as speech_pauses() returns them.
        // Both limits are inclusive.
        auto const first = std::ranges::lower_bound(pauses, begin + shortest_chunk, {}, &SpeechPause::mid);
        auto const last = std::ranges::upper_bound(pauses, begin + longest_chunk, {}, &SpeechPause::mid);
        if (first < last) {
            auto const quality = [&](SpeechPause const& pause) {
                // Pairs compare their first part first: a cut that leaves at least 5 seconds beats
                // any that doesn't, whatever the score.
                return std::pair { end - pause.mid >= shortest_chunk, score(pause, begin) };
            };
            begin = std::ranges::max_element(first, last, {}, quality)->mid;
        } else if (end - begin >= longest_chunk + shortest_chunk) {
            begin += longest_chunk;
        } else {
            // Too little is left for a full chunk and a useful rest: 42 seconds become 21 and 21
            // instead of 40 and 2.
            begin += (end - begin) / 2;
        }
        cuts.push_back(begin);
    }
    return cuts;
}

}
