#pragma once
#include "libs/base/error.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>

namespace sorvek {

// The sound of an audio or video file: its first audio track, decoded block after block.
//
//     auto file = MediaFile::open(path);
//     while (auto block = (*file)->next_block()) …              // until a block is empty or an error comes
//
// One thread at a time. Error messages are for the user.
class MediaFile {
public:
    struct Block {
        std::uint32_t sample_rate;
        std::size_t channels;
        std::span<float const> samples; // whole frames, interleaved. Valid until the next call.
    };

    // The first call loads the decoders, which takes 80 ms.
    static Result<std::unique_ptr<MediaFile>> open(std::filesystem::path const&);
    virtual ~MediaFile() = default;
    // Empty at the end of the file. Damaged packets are skipped, with a warning in the log.
    virtual Result<std::optional<Block>> next_block() = 0;
};

}
