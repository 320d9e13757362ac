#include "engine/model_file.h"
#include "engine/speech/whisper/shown_text.h"
#include <gtest/gtest.h>

namespace ostrel::whisper {
namespace {

    constexpr char const* unsure = "?"; // The model is unsure of the word behind it.

    TEST(ShownText, KeepsStill)
    {
        auto const file = ModelFile::open("resources/models/whisper-base.gguf");
        ASSERT_TRUE(file);
        Tokens const tokens(file->head());
        struct Hearing {
            char const* heard; // since the first
            char const* settled;
            char const* tentative;
        };
        struct Case {
            char const* name;
            std::vector<Hearing> hearings;
        };
        Case const cases[] = {
            { "a guess waits for a second hearing",
                { { " Open? door", "", " Open" }, { " Open? the", "", " Open" },
                    { " Open? the? win", "", " Open the" } } },
            { "what is shown stays until two hearings agree on something else",
                { { " I went", "", " I went" }, { " I want", "", " I went" }, { " I want", "", " I want" } } },
            { "but nothing waits for long",
                { { " Yes? a", "", " Yes" }, { " Yes? b", "", " Yes" }, { " Yes? c", "", " Yes" },
                    { " Yes? d", "", " Yes" }, { " Yes? e", "", " Yes e" } } },
            { "the last word may grow, so it isn't settled",
                { { " One two", "", " One two" }, { " One two", "", " One two" }, { " One two", "", " One two" },
                    { " One two", " One", " two" }, { " One two.", " One", " two" } } },
            { "words without blanks between them",
                { { "我们今天", "", "我们今天" }, { "我们今天", "", "我们今天" }, { "我们今天", "", "我们今天" },
                    { "我们今天去", "我们", "今天去" } } },
        };
        for (auto const& [name, hearings] : cases) {
            SCOPED_TRACE(name);
            ShownText shown(tokens);
            for (auto const& [heard, settled, tentative] : hearings) {
                std::vector<int> text;
                std::vector<float> likelihoods;
                std::string_view rest = heard;
                for (float likelihood = 1; !rest.empty(); likelihood = 0.5f) {
                    auto const end = std::min(rest.find(unsure), rest.size());
                    for (int const token : tokens.encode(rest.substr(0, end))) {
                        text.push_back(token);
                        likelihoods.push_back(likelihood);
                    }
                    rest.remove_prefix(std::min(end + 1, rest.size()));
                }
                auto const n_settled = shown.n_settled();
                shown.hear(std::span(text).subspan(n_settled), std::span(likelihoods).subspan(n_settled), true);
                EXPECT_EQ(tokens.text(shown.text().first(shown.n_settled())), settled) << heard;
                EXPECT_EQ(tokens.text(shown.tentative()), tentative) << heard;
            }
        }
    }

}
}
