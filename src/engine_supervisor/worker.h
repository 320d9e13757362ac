#pragma once

namespace sorvek {

// The whole life of a worker process: answers the requests on its standard input with the speech engine until that
// closes. Gives the process's exit status: 0, 1 when the protocol failed, 2 when it couldn't start.
// Reads the option --cpu-only and the log level from the process itself. Call it before any thread was started.
int run_transcribe_worker();

}
