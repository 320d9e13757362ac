#pragma once
#include "engine/api/model.h"

namespace ostrel {

// Reads what a caller asks for. Whatever no recogniser here can do is refused, and nowhere else: nobody gets another
// text than he asked for without knowing it.
Result<RunOptions> read_run_params(ostrel_model const&, ostrel_run_params const*);
Result<LiveOptions> read_stream_params(ostrel_model const&, ostrel_run_params const*, ostrel_stream_params const*);
// The recognisers share their threads, so a session can't have its own.
Result<> check_threads(std::int32_t n_threads);

}
