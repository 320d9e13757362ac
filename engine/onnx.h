#pragma once
#include "engine/failure.h"
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <variant>
#include <vector>

struct OrtSession;

namespace ostrel {

// An ONNX model, run on the CPU. Calls come one at a time.
class OnnxModel {
public:
    struct Input {
        char const* name;
        std::vector<std::int64_t> shape;
        std::variant<std::span<float const>, std::int64_t> values; // an integer has no dimensions
    };

    // n_threads 0: as many as the library likes.
    static Result<OnnxModel> load(std::string const& bytes, int n_threads);

    // Gives the named outputs, each as a flat list of floats.
    Result<std::vector<std::vector<float>>> run(std::span<Input const>, std::span<char const* const> output_names);

private:
    explicit OnnxModel(std::shared_ptr<OrtSession> session)
        : m_session(std::move(session))
    {
    }
    std::shared_ptr<OrtSession> m_session;
};

}
