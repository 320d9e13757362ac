#include "engine/gguf.h"
#include "engine/speech/live_text.h"
#include "engine/speech/loudness.h"
#include "engine/speech/transcript.h"
#include <gtest/gtest.h>
#include <sstream>

namespace ostrel {
namespace {

    // "i'm here | good": words of 100 ms each, "|" is a pause between utterances.
    std::vector<Utterance> said(std::string const& text, std::int64_t start_ms = 0)
    {
        std::vector<Utterance> utterances(1);
        std::istringstream words(text);
        for (std::string word; words >> word; start_ms += 100) {
            if (word == "|")
                utterances.emplace_back();
            else
                utterances.back().push_back({ word, start_ms, start_ms + 100 });
        }
        return utterances;
    }

    TEST(Transcript, IsWrittenAsPeopleDo)
    {
        struct Case {
            char const* heard;
            bool written;
            char const* text;
        };
        Case const cases[] = {
            { "open the window", true, "Open the window." },
            { "now i think i'm in it", true, "Now I think I'm in it." },
            { "i'll go | and come back", true, "I'll go and come back." },
            { "'n so on", true, "'n so on." },
            { "now i think | so", false, "now i think so" },
            { "", true, "" },
        };
        for (auto const& c : cases) {
            auto const transcript = write_transcript(said(c.heard), { .written = c.written, .timestamps = 1 });
            EXPECT_EQ(transcript.text, c.text);
            std::string joined;
            for (auto const& segment : transcript.segments)
                joined += (joined.empty() ? "" : " ") + segment.text;
            EXPECT_EQ(joined, c.text);
        }
    }

    TEST(LiveText, CommitsWhatStoodThroughThreeRevisionsOrWasClosed)
    {
        LiveTextWriter writer({});
        struct Step {
            char const* heard;
            char const* committed;
            char const* tentative;
        };
        Step const steps[] = {
            { "sent", "", "Sent" }, { "send the", "", "Send the" },
            { "send the", "", "Send the" }, // says nothing new, so confirms nothing
            { "send the wrap", "", "Send the wrap" }, { "send the report", "Send the", " report" },
            { "sand the report i", "Send the", " report I" }, // too late to change the first word
        };
        for (auto const& step : steps) {
            writer.revise(said(step.heard)[0]);
            EXPECT_EQ(writer.text().committed, step.committed) << step.heard;
            EXPECT_EQ(writer.text().tentative, step.tentative) << step.heard;
        }
        EXPECT_EQ(writer.text().committed_ms, 200);

        writer.close(said("send the report i wrote"), 1200);
        EXPECT_EQ(writer.text().committed, "Send the report I wrote");
        EXPECT_EQ(writer.text().committed_ms, 1200);
        writer.revise(said("today", 1200)[0]);
        writer.end(2000);
        EXPECT_EQ(writer.text().committed, "Send the report I wrote today.");
        EXPECT_EQ(writer.text().tentative, "");
    }

    TEST(LiveText, CommitsNothingBeforeTheEndIfAskedTo)
    {
        LiveTextWriter writer({ .run = {}, .commit_policy = OSTREL_COMMIT_ON_FINALIZE });
        writer.close(said("one two"), 500);
        writer.revise(said("three", 500)[0]);
        EXPECT_EQ(writer.text().committed, "");
        EXPECT_EQ(writer.text().tentative, "One two three");
        EXPECT_EQ(writer.text().committed_ms, 0);
        writer.end(1000);
        EXPECT_EQ(writer.text().committed, "One two three.");
    }

    // Speech at -20 dBFS with a pause of the given length after each sentence of 6 s.
    std::vector<float> recording(int seconds, int pause_frames)
    {
        std::vector<float> powers;
        while (powers.size() < static_cast<std::size_t>(seconds) * 50)
            powers.push_back(powers.size() % 300 < static_cast<std::size_t>(pause_frames) ? 1e-6f : 1e-2f);
        return powers;
    }

    TEST(Loudness, CutsOnlyInPauses)
    {
        struct Case {
            char const* name;
            int seconds;
            int pause_frames;
            std::vector<std::size_t> starts; // seconds, about
        };
        Case const cases[] = {
            { "too short to cut", 28, 20, { 0 } },
            { "two halves of half a minute", 36, 20, { 0, 18 } },
            { "four parts of two minutes", 120, 20, { 0, 30, 60, 90 } },
            { "parts of a minute", 360, 20, { 0, 60, 120, 180, 240, 300 } },
            { "no pause is long enough", 120, 14, { 0 } },
        };
        for (auto const& c : cases) {
            std::vector<std::size_t> starts;
            for (auto const start : part_starts(recording(c.seconds, c.pause_frames), 4))
                starts.push_back(start / sample_rate);
            EXPECT_EQ(starts, c.starts) << c.name;
        }
    }

    TEST(Loudness, BringsTheLouderHalfToOneLevel)
    {
        for (float const amplitude : { 0.001f, 0.1f, 1.f }) {
            std::vector<float> samples(sample_rate, amplitude);
            std::fill_n(samples.begin(), samples.size() / 2, amplitude / 100);
            EXPECT_NEAR(speech_gain(frame_powers(samples)) * amplitude, 0.2, 0.01);
        }
        EXPECT_EQ(speech_gain(frame_powers(std::vector<float>(sample_rate))), 0);
        EXPECT_EQ(speech_gain({}), 0);
    }

    std::string number(std::uint64_t value, std::size_t size = 8)
    {
        return { reinterpret_cast<char const*>(&value), size };
    }
    std::string text(std::string const& value) { return number(value.size()) + value; }

    TEST(Gguf, RefusesHeadsThatLie)
    {
        auto const start = "GGUF" + number(3, 4);
        auto const huge = number(~0ull / 2);
        struct Case {
            char const* name;
            std::string bytes;
            ostrel_status status;
        };
        Case const cases[] = {
            { "no keys", start + number(0) + number(0), OSTREL_OK },
            { "a text value", start + number(0) + number(1) + text("k") + number(8, 4) + text("v"), OSTREL_OK },
            { "too short for a magic", "GG", OSTREL_NOT_A_MODEL_FILE },
            { "another file", "RIFF" + number(0) + number(0), OSTREL_NOT_A_MODEL_FILE },
            { "version 4", "GGUF" + number(4, 4) + number(0) + number(0), OSTREL_NOT_A_MODEL_FILE },
            { "ends in the counts", start + number(0), OSTREL_DAMAGED_FILE },
            { "claims endless keys", start + number(0) + huge, OSTREL_DAMAGED_FILE },
            { "claims endless tensors", start + huge + number(0), OSTREL_DAMAGED_FILE },
            { "a key without end", start + number(0) + number(1) + huge + "k", OSTREL_DAMAGED_FILE },
            { "an unknown type", start + number(0) + number(1) + text("k") + number(13, 4) + number(0),
                OSTREL_DAMAGED_FILE },
            { "an endless list of numbers",
                start + number(0) + number(1) + text("k") + number(9, 4) + number(4, 4) + huge, OSTREL_DAMAGED_FILE },
            { "an endless list of texts",
                start + number(0) + number(1) + text("k") + number(9, 4) + number(8, 4) + huge, OSTREL_DAMAGED_FILE },
            { "a list of lists", start + number(0) + number(1) + text("k") + number(9, 4) + number(9, 4) + number(1),
                OSTREL_DAMAGED_FILE },
            { "a tensor of many dimensions", start + number(1) + number(0) + text("t") + number(5, 4),
                OSTREL_DAMAGED_FILE },
            { "an alignment of 0",
                start + number(0) + number(1) + text("general.alignment") + number(4, 4) + number(0, 4),
                OSTREL_DAMAGED_FILE },
        };
        for (auto const& c : cases) {
            std::istringstream file(c.bytes);
            auto const head = read_gguf_head(file, c.bytes.size());
            EXPECT_EQ(head ? ostrel_status { OSTREL_OK } : head.error().status, c.status) << c.name;
        }
    }

}
}
