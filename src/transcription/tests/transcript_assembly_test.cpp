#include "src/transcription/transcript_assembly.h"

#include <gtest/gtest.h>

namespace sorvek {
namespace {
    TEST(TranscriptAssembly, JoinsPieces)
    {
        struct Piece {
            char const* text;
            std::optional<std::string> language;
        };
        struct Case {
            std::vector<Piece> pieces;
            JoinedTranscript joined;
        };
        for (auto const& [pieces, joined] : std::initializer_list<Case> {
                 { {}, {} },
                 { { { "  padded  ", "en" } }, { "  padded  ", "en" } },
                 { { { "Hello.", "en" }, { " ", "en" }, { " world ", "en" } }, { "Hello. world", "en" } },
                 { { { "你好", "zh" }, { "世界", {} } }, { "你好世界", {} } },
                 { { { "OK", "en" }, { "谢谢", "zh" }, { "bye", "en" } }, { "OK谢谢bye", {} } },
                 { { { "はい。", "ja" }, { "OK", "ja" } }, { "はい。OK", "ja" } },
                 { { { "네", "ko" }, { "좋아요", "ko" } }, { "네 좋아요", "ko" } },
             }) {
            std::vector<Transcript> transcripts;
            for (auto const& piece : pieces) {
                transcripts.emplace_back().text = piece.text;
                transcripts.back().language = piece.language;
            }
            EXPECT_EQ(join_transcript_pieces(transcripts), joined);
        }
    }

    TEST(TranscriptAssembly, TellsACancelFromAFailure)
    {
        EXPECT_EQ(into_transcription_error(EngineError::cancelled()),
            (Error { Error::Kind::Cancelled, "transcription was cancelled" }));
        EXPECT_EQ(into_transcription_error(EngineError::failed("out of memory")),
            Error { "ostrel transcription failed: out of memory" });
    }
}
}
