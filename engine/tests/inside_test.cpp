#include "engine/gguf.h"
#include "engine/speech/live_text.h"
#include "engine/speech/loudness.h"
#include "engine/speech/transcript.h"
#include <gtest/gtest.h>
#include <sstream>

namespace ostrel {
namespace {

    // "i'm here | good": words of 100 ms each. "|" ends an utterance, "||" with a pause of half a second.
    std::vector<Utterance> said(std::string const& text, std::int64_t start_ms = 0)
    {
        std::vector<Utterance> utterances(1);
        std::istringstream words(text);
        for (std::string word; words >> word; start_ms += 100) {
            if (word.starts_with('|'))
                utterances.emplace_back();
            if (word == "||")
                start_ms += 500;
            if (word.starts_with('|'))
                start_ms -= 100;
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
            // Sentences end at pauses, where the words around allow it.
            { "we need a taxi || i will pay it || that's all", true, "We need a taxi. I will pay it. That's all." },
            { "we need a || i mean a taxi || twice", true, "We need a I mean a taxi twice." },
            { "we need a taxi | i will pay it", true, "We need a taxi I will pay it." },
            { "we came by taxi || are you there || and where is the key", true,
                "We came by taxi. Are you there? And where is the key?" },
            { "okay so how many are there || do the dishes", true, "Okay so how many are there? Do the dishes." },
            { "is john there || did you see mcdonald's on tv || who knows", true,
                "Is John there? Did you see McDonald's on TV who knows?" },
            { "in may it may rain in new york on the new road north of north carolina", true,
                "In May it may rain in New York on the new road north of North Carolina." },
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

    TEST(Transcript, HasFigures)
    {
        struct Case {
            char const* heard;
            char const* text;
        };
        Case const cases[] = {
            { "twenty five euros or five euros for five people", "25 euros or 5 euros for five people" },
            { "one hundred and two between one hundred and two hundred", "102 between 100 and 200" },
            { "ten thousand two thousand and six five million", "ten thousand two thousand and six five million" },
            { "ten thousand or five million or three point five million", "10,000 or 5 million or 3.5 million" },
            { "one hundred and five thousand three hundred and twelve", "105,312" },
            { "a hundred and fifty people in the nineteen eighties",
                "a hundred and fifty people in the nineteen eighties" },
            { "in nineteen eighty four nineteen oh four", "in nineteen eighty four nineteen oh four" },
            { "in nineteen eighty four or nineteen oh four or twenty twenty six", "in 1984 or 1904 or 2026" },
            { "at five thirty tomorrow or six pm or ten fifteen am", "at 5:30 tomorrow or 6 pm or 10:15 am" },
            { "at ten fifteen people came at half past ten", "at ten fifteen people came at half past ten" },
            { "call five five five one two three four oh", "call 55512340" },
            { "oh seven nine one two or oh two things", "07912 or oh two things" },
            { "three point five at this point two", "3.5 at this point two" },
            { "the twenty first of the twelfth in twenty second or a twentieth",
                "the 21st of the 12th in twenty second or a twentieth" },
            { "twenty | five", "20 five" },
            { "zero percent", "0 percent" },
        };
        for (auto const& c : cases) {
            auto const transcript = write_transcript(said(c.heard), { .written = false });
            EXPECT_EQ(transcript.text, c.text);
            EXPECT_EQ(
                write_transcript(said(c.heard), { .written = false, .figures = false }).text, transcript.raw_text);
        }
    }

    // Whatever a word's form depends on, text that was committed stays.
    TEST(LiveText, CommitsTheSameTextAsThatOfTheWhole)
    {
        auto const utterances
            = said("we moved to new york in nineteen eighty four || did you call five five five one two three four at "
                   "ten thirty "
                   "|| what's the next one || so is john in the north or in north carolina at half past ten");
        LiveTextWriter writer({ .run = {}, .commit_policy = 0, .agreement = 1 });
        std::string committed;
        auto const check = [&] {
            EXPECT_TRUE(writer.text().committed.starts_with(committed)) << writer.text().committed;
            committed = writer.text().committed;
        };
        for (auto const& utterance : utterances) {
            for (std::size_t n = 1; n <= utterance.size(); ++n) {
                writer.revise({ utterance.begin(), utterance.begin() + static_cast<std::ptrdiff_t>(n) });
                check();
            }
            writer.close({ &utterance, 1 }, utterance.back().t1_ms);
            check();
        }
        writer.end(10'000);
        check();
        EXPECT_EQ(committed, write_transcript(utterances, {}).text);
        EXPECT_EQ(committed,
            "We moved to New York in 1984. Did you call 5551234 at 10:30? What's the next one? So is John in the north "
            "or in North "
            "Carolina at half past ten?");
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
