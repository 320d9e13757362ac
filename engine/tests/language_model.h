#pragma once
#include <string>

namespace onnx {
// ONNX files are protocol buffers: fields of a number and a value.
inline std::string field(int number, std::string const& bytes)
{
    return std::string { static_cast<char>(number << 3 | 2), static_cast<char>(bytes.size()) } + bytes;
}
inline std::string field(int number, int value) // below 128
{
    std::string const key = number < 16 ? std::string(1, static_cast<char>(number << 3))
                                        : std::string { static_cast<char>((number << 3 & 0x7f) | 0x80), '\1' };
    return key + static_cast<char>(value);
}
}

// A model that tells languages apart, for tests: the second of three is always the most probable. It answers with the
// mean of the audio times three fixed numbers, so that must be above 0.
inline std::string language_model()
{
    using onnx::field;
    float const weights[] = { 0.125f, 0.5f, 0.25f };
    auto const value = [](std::string const& name, std::string const& second_dimension) {
        auto const shape = field(1, field(1, 1)) + field(1, second_dimension);
        return field(1, name) + field(2, field(1, field(1, 1) + field(2, shape)));
    };
    auto const axes = field(1, std::string("axes")) + field(8, 1) + field(20, 7);
    auto const graph = field(1,
                           field(1, std::string("audio")) + field(2, std::string("mean"))
                               + field(4, std::string("ReduceMean")) + field(5, axes))
        + field(1,
            field(1, std::string("mean")) + field(1, std::string("weights")) + field(2, std::string("probabilities"))
                + field(4, std::string("Mul")))
        + field(2, std::string("test"))
        + field(5,
            field(1, 1) + field(1, 3) + field(2, 1) + field(8, std::string("weights"))
                + field(9, std::string(reinterpret_cast<char const*>(weights), sizeof weights)))
        + field(11, value("audio", field(2, std::string("n")))) + field(12, value("probabilities", field(1, 3)));
    auto const length
        = std::string { static_cast<char>((graph.size() & 0x7f) | 0x80), static_cast<char>(graph.size() >> 7) };
    return field(1, 8) + static_cast<char>(7 << 3 | 2) + length + graph + field(8, field(2, 17));
}
