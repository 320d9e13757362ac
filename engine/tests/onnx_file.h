#pragma once
#include <cstdint>
#include <string>
#include <vector>

// Writes small ONNX models for tests. The files are protocol buffers: fields of a number and a value.
//
//     auto const doubled = onnx::model(
//         { onnx::node("Add", { "x", "x" }, { "y" }) }, {}, { onnx::value("x", onnx::Float) }, { onnx::value("y",
//         onnx::Float) });
namespace onnx {

inline std::string number(std::uint64_t value)
{
    std::string bytes;
    for (; value > 0x7f; value >>= 7)
        bytes += static_cast<char>((value & 0x7f) | 0x80);
    return bytes + static_cast<char>(value);
}
inline std::string field(unsigned key, std::string const& bytes)
{
    return number(key << 3 | 2) + number(bytes.size()) + bytes;
}
inline std::string field(unsigned key, std::uint64_t value) { return number(key << 3) + number(value); }
inline std::string field(unsigned key, int value) { return field(key, static_cast<std::uint64_t>(value)); }
inline std::string field(unsigned key, char const* text) { return field(key, std::string { text }); }

enum ElementType { Float = 1, Int64 = 7 };

inline std::string node(char const* operation, std::vector<std::string> const& inputs,
    std::vector<std::string> const& outputs, std::string const& attributes = {})
{
    std::string bytes;
    for (auto const& input : inputs)
        bytes += field(1, input);
    for (auto const& output : outputs)
        bytes += field(2, output);
    return bytes + field(4, operation) + attributes;
}
inline std::string attribute(char const* name, int value)
{
    return field(5, field(1, name) + field(3, value) + field(20, 2));
}
inline std::string attribute(char const* name, std::vector<int> const& values)
{
    auto bytes = field(1, name);
    for (auto const value : values)
        bytes += field(8, value);
    return field(5, bytes + field(20, 7));
}

// A constant. Without dimensions it is a single value.
template<typename T>
std::string constant(
    char const* name, ElementType type, std::vector<T> const& values, std::vector<int> const& shape = {})
{
    std::string bytes;
    for (auto const dimension : shape)
        bytes += field(1, dimension);
    std::string const data { reinterpret_cast<char const*>(values.data()), values.size() * sizeof(T) };
    return bytes + field(2, type) + field(8, name) + field(9, data);
}

// An input or output. A dimension of 0 may have any length; `shape` empty: any shape.
inline std::string value(char const* name, ElementType type, std::vector<int> const& shape = {})
{
    std::string dimensions;
    for (auto const dimension : shape)
        dimensions += field(1, dimension > 0 ? field(1, dimension) : std::string {});
    return field(1, name)
        + field(2, field(1, field(1, type) + (shape.empty() ? std::string {} : field(2, dimensions))));
}

inline std::string model(std::vector<std::string> const& nodes, std::vector<std::string> const& constants,
    std::vector<std::string> const& inputs, std::vector<std::string> const& outputs)
{
    std::string graph;
    for (auto const& node : nodes)
        graph += field(1, node);
    graph += field(2, "test");
    for (auto const& constant : constants)
        graph += field(5, constant);
    for (auto const& input : inputs)
        graph += field(11, input);
    for (auto const& output : outputs)
        graph += field(12, output);
    return field(1, 8) + field(7, graph) + field(8, field(2, 17));
}

}
