#pragma once
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

// Writes heads of GGUF files for the tests.
//
//     GgufFile().text("general.architecture", "parakeet").write(folder / "a.gguf");
class GgufFile {
public:
    explicit GgufFile(std::uint32_t version = 3)
        : m_version(version)
    {
    }

    // One that the engine could run, if it had weights.
    static GgufFile whisper()
    {
        return GgufFile().text("general.architecture", "whisper").entry("whisper.width", 4, bytes<std::uint32_t>(64));
    }

    GgufFile& entry(std::string_view key, std::uint32_t type, std::string_view value)
    {
        m_entries += text_bytes(key) + bytes(type);
        m_entries += value;
        ++m_count;
        return *this;
    }
    GgufFile& text(std::string_view key, std::string_view value) { return entry(key, 8, text_bytes(value)); }
    GgufFile& texts(std::string_view key, std::vector<std::string> const& values)
    {
        auto array = bytes<std::uint32_t>(8) + bytes<std::uint64_t>(values.size());
        for (auto const& value : values)
            array += text_bytes(value);
        return entry(key, 9, array);
    }
    // Lies about the number of entries.
    GgufFile& claim(std::uint64_t count)
    {
        m_count = count;
        return *this;
    }

    std::string content() const
    {
        return "GGUF" + bytes(m_version) + bytes<std::uint64_t>(0) + bytes<std::uint64_t>(m_count) + m_entries;
    }
    void write(std::filesystem::path const& path) const
    {
        std::filesystem::create_directories(path.parent_path());
        std::ofstream(path, std::ios::binary) << content();
    }

    template<typename T>
    static std::string bytes(T value)
    {
        return { reinterpret_cast<char const*>(&value), sizeof value };
    }
    static std::string text_bytes(std::string_view value) { return bytes<std::uint64_t>(value.size()).append(value); }

private:
    std::uint32_t m_version;
    std::uint64_t m_count = 0;
    std::string m_entries;
};
