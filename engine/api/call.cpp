#include "engine/api/call.h"

namespace ostrel {

namespace {
    thread_local Failure t_failure { OSTREL_OK };
}

void remember(Failure failure) { t_failure = std::move(failure); }

}

char const* ostrel_version(void) { return "0.6.0"; }

char const* ostrel_status_string(ostrel_status status)
{
    using ostrel::t_failure;
    if (status == t_failure.status && !t_failure.detail.empty())
        return t_failure.detail.c_str();
    switch (status) {
    case OSTREL_OK:
        return "success";
    case OSTREL_INVALID_ARGUMENT:
        return "an argument is missing or out of range";
    case OSTREL_NOT_IMPLEMENTED:
        return "the model can't do this";
    case OSTREL_FILE_NOT_FOUND:
        return "there is no such file";
    case OSTREL_NOT_A_MODEL_FILE:
        return "this is no GGUF file";
    case OSTREL_UNKNOWN_FAMILY:
        return "the engine has no recogniser for this family of models";
    case OSTREL_DAMAGED_FILE:
        return "the file is damaged or incomplete";
    case OSTREL_OUT_OF_MEMORY:
        return "there is not enough memory";
    case OSTREL_BACKEND_ERROR:
        return "the compute device failed";
    case OSTREL_WRONG_STATE:
        return "this call doesn't fit the session's state";
    case OSTREL_UNSUPPORTED_TASK:
        return "the model can't do this task";
    case OSTREL_UNSUPPORTED_LANGUAGE:
        return "the model doesn't know this language";
    case OSTREL_UNSUPPORTED_STREAMING:
        return "the model can't transcribe live";
    case OSTREL_ABORTED:
        return "the run was aborted";
    case OSTREL_BAD_RECORD_SIZE:
        return "the program was built for another version of the engine";
    case OSTREL_OTHER_FAMILY:
        return "these options are for another family of models";
    case OSTREL_UNSUPPORTED_OPTION:
        return "the model lacks this option";
    case OSTREL_INPUT_TOO_LONG:
        return "the audio is longer than the model takes";
    case OSTREL_OUTPUT_TRUNCATED:
        return "the model ended too early";
    case OSTREL_OUTPUT_REPEATS:
        return "the model repeats itself";
    case OSTREL_WRONG_MODEL_KIND:
        return "this is another kind of model";
    case OSTREL_INPUT_TOO_SHORT:
        return "the audio is too short";
    case OSTREL_INTERNAL_ERROR:
        return "the engine failed";
    default:
        return nullptr;
    }
}
