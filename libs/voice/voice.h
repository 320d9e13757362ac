#pragma once
#include "libs/base/error.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <span>
#include <vector>

// What turns a sentence into sound. It lies in a module of its own, sorvek-voice.so, which the first sentence loads.
namespace sorvek {

struct Sound {
    std::vector<float> samples; // mono, from -1 to 1
    std::uint32_t sample_rate = 0;
};

// The voice that ships: English alone, from ASCII text. `stretch` 0.5 speaks twice as fast. Blocks; any thread.
enum class PlainVoice { Female, Male };
Result<Sound> speak_plainly(std::string const& text, PlainVoice, float stretch);

// The models of the downloaded voices.
struct VoiceTensor {
    std::vector<std::int64_t> shape;
    std::vector<float> values;
};
struct VoiceStyle { // who speaks
    VoiceTensor ttl;
    VoiceTensor dp;
};
struct VoiceFormat {
    std::uint32_t sample_rate = 0;
    std::uint64_t frame_size = 0; // samples for each frame of the model
    std::uint64_t channels = 0;   // numbers in each frame
};
class VoiceModels {
public:
    // Reads about 400 MB from this folder, which has them as ONNX files. Its end gives the memory back.
    static Result<std::unique_ptr<VoiceModels>> load(
        std::filesystem::path const& folder, VoiceFormat const&, int threads);
    virtual ~VoiceModels() = default;
    // The same text and style always give the same samples. Blocks for a good part of the sentence's length.
    virtual Result<std::vector<float>> speak(std::span<std::int64_t const> text_ids, VoiceStyle const&, float speed)
        = 0;
};

}
