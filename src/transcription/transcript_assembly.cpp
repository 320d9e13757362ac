#include "src/transcription/transcript_assembly.h"
#include "libs/base/text.h"

#include <algorithm>

namespace sorvek {

namespace {
    // Scripts whose words and sentences follow each other without a space, and the punctuation that goes with them.
    bool needs_no_space(char32_t c)
    {
        return (c >= 0x3000 && c <= 0x303F) || (c >= 0xFF00 && c <= 0xFFEF) || is_written_without_spaces(c);
    }
}

JoinedTranscript join_transcript_pieces(std::vector<Transcript> pieces)
{
    if (pieces.empty())
        return {};
    auto const& language = pieces.front().language;
    auto const is_common
        = std::ranges::all_of(pieces, [&](Transcript const& piece) { return piece.language == language; });
    JoinedTranscript joined { {}, is_common ? language : std::nullopt };
    if (pieces.size() == 1) {
        joined.text = std::move(pieces.front().text);
        return joined;
    }
    for (auto const& piece : pieces) {
        auto const text = trim(piece.text);
        if (text.empty())
            continue;
        auto before = std::string_view { joined.text }, behind = text;
        if (!before.empty() && !needs_no_space(take_last_code_point(before))
            && !needs_no_space(take_code_point(behind)))
            joined.text += ' ';
        joined.text += text;
    }
    return joined;
}

RunRecord with_text(RunRecord run, std::vector<Transcript> pieces)
{
    auto joined = join_transcript_pieces(std::move(pieces));
    run.text = std::move(joined.text);
    run.reported_language = std::move(joined.language);
    return run;
}

Error into_transcription_error(EngineError const& error)
{
    if (error.is_cancelled)
        return { Error::Kind::Cancelled, error.display_text() };
    return Error { "ostrel transcription failed: " + error.text };
}

}
