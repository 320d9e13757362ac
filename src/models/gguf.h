#pragma once
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace sorvek {

// What a model file says about itself. Absent is what it doesn't say, or says with a value of another type.
struct GgufMetadata {
    std::optional<std::string> name {};
    std::optional<std::string> architecture {};
    std::optional<std::string> variant {};
    std::optional<std::vector<std::string>> languages {};
    std::optional<bool> streaming {};
    std::optional<bool> translate {};
    std::optional<bool> lang_detect {};
    bool unknown_architecture = true; // not one that transcribes or understands speech

    bool operator==(GgufMetadata const&) const = default;
};

enum class GgufWanted {
    AnyModel,
    SpeechModel, // An unknown architecture gives nothing, and the rest of the head isn't read.
};

// Reads the head of a GGUF file, at most 16 MiB of it and never the weights. Gives nothing for a file that is missing,
// damaged, cut off inside its head, or something else.
std::optional<GgufMetadata> read_gguf_metadata(std::filesystem::path const&, GgufWanted = GgufWanted::AnyModel);

struct ModelFamily {
    std::string name;
    bool can_run = false; // with this engine. Whisper's weights come in several forms, and it reads one.
    bool operator==(ModelFamily const&) const = default;
};
// The first bytes of a file are mostly enough. Gives nothing for a file that doesn't say its family, or not yet.
std::optional<ModelFamily> read_model_family(std::filesystem::path const&);

}
