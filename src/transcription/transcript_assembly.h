#pragma once
#include "src/engine_supervisor/supervisor.h"
#include "src/transcription/run_record.h"

namespace sorvek {

// One recording's text, from the results of its pieces.
struct JoinedTranscript {
    std::string text;
    std::optional<std::string> language; // if the engine heard the same one in every piece
    bool operator==(JoinedTranscript const&) const = default;
};
JoinedTranscript join_transcript_pieces(std::vector<Transcript>);
// The run, with what came back.
RunRecord with_text(RunRecord, std::vector<Transcript> pieces);

// The error of a transcription whose run came to nothing. A cancel, and nothing else, is of the kind Cancelled.
Error into_transcription_error(EngineError const&);

}
