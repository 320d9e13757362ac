#pragma once
#include "engine/speech/speech_model.h"

namespace ostrel {

// English and other models of the Kaldi family, decoded by Vosk.
Result<std::unique_ptr<SpeechModel>> load_kaldi_model(ModelFile&);

}
