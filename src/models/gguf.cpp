#include "src/models/gguf.h"

#include "libs/base/file.h"
#include "libs/base/text.h"
#include "libs/engine_binding/families.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <string_view>

#include <fcntl.h>
#include <unistd.h>

namespace sorvek {

namespace {

    constexpr std::string_view speech_architectures[] = { "moss", "cohere", "canary", "gigaam", "medasr", "whisper",
        "voxtral", "granite", "parakeet", "qwen3_asr", "cohere_v2", "moonshine", "cohere_asr", "sensevoice",
        "sortformer", "canary_qwen", "granite_nar", "funasr_nano", "granite5_ctc", "granite_speech", "voxtral_realtime",
        "granite_speech_nar", "moonshine_streaming", "granite_speech5_ctc" };

    // As the file stores it. The numbers between are the integers and floats.
    enum class ValueType : std::uint32_t { U8 = 0, I8 = 1, U32 = 4, I32 = 5, Boolean = 7, Text = 8, Array = 9 };

    // Bytes of a value of each type; 0 for those of variable length.
    constexpr std::array<std::uint8_t, 13> value_sizes { 1, 1, 2, 2, 4, 4, 4, 1, 0, 0, 8, 8, 8 };

    constexpr std::uint64_t max_entries = 1'000'000;
    constexpr std::uint64_t max_languages = 4096;

    // Takes the head of a file apart from its start on, and reads no more of the file than that needs. The first thing
    // that is wrong makes every later value empty, so only the end has to ask whether all went well.
    class HeadReader {
    public:
        explicit HeadReader(std::filesystem::path const& path)
            : m_file(::open(path.c_str(), O_RDONLY | O_CLOEXEC))
            , m_ok(static_cast<bool>(m_file))
        {
        }

        bool ok() const { return m_ok; }
        void fail() { m_ok = false; }

        // Valid until the next call.
        std::string_view take(std::uint64_t count)
        {
            if (!m_ok || count > max_size - m_position || !read_to(m_position + count)) {
                m_ok = false;
                return {};
            }
            m_position += count;
            return std::string_view { m_bytes }.substr(m_position - count, count);
        }

        template<typename T>
        T number()
        {
            T value {};
            if (auto const bytes = take(sizeof(T)); !bytes.empty())
                std::memcpy(&value, bytes.data(), sizeof(T));
            return value;
        }

        std::string text() { return to_valid_utf8(take(number<std::uint64_t>())); }

        void skip(ValueType type)
        {
            if (type == ValueType::Text)
                take(number<std::uint64_t>());
            else if (type == ValueType::Array)
                skip_array();
            else
                take(size_of(type));
        }

        std::optional<std::string> text_or_skip(ValueType type)
        {
            if (type == ValueType::Text)
                return text();
            skip(type);
            return std::nullopt;
        }

        std::optional<bool> flag_or_skip(ValueType type)
        {
            switch (type) {
            case ValueType::Boolean:
            case ValueType::U8:
            case ValueType::I8:
                return number<std::uint8_t>() != 0;
            case ValueType::U32:
            case ValueType::I32:
                return number<std::uint32_t>() != 0;
            default:
                skip(type);
                return std::nullopt;
            }
        }

        std::optional<std::vector<std::string>> texts_or_skip(ValueType type)
        {
            if (type != ValueType::Array) {
                skip(type);
                return std::nullopt;
            }
            auto const element = number<ValueType>();
            auto const count = number<std::uint64_t>();
            if (element == ValueType::Array || count > max_languages)
                fail();
            if (element != ValueType::Text && count > 0) {
                skip_elements(element, count);
                return std::nullopt;
            }
            std::vector<std::string> texts;
            for (std::uint64_t i = 0; i < count && m_ok; ++i)
                texts.push_back(text());
            return texts;
        }

    private:
        static constexpr std::uint64_t max_size = 16 << 20;
        static constexpr std::uint64_t first_size = 64 << 10;

        std::uint64_t size_of(ValueType type)
        {
            auto const index = static_cast<std::uint32_t>(type);
            if (index >= value_sizes.size() || value_sizes[index] == 0) {
                fail();
                return 0;
            }
            return value_sizes[index];
        }

        void skip_array()
        {
            auto const element = number<ValueType>();
            auto const count = number<std::uint64_t>();
            skip_elements(element, count);
        }

        void skip_elements(ValueType element, std::uint64_t count)
        {
            if (element == ValueType::Text) {
                for (std::uint64_t i = 0; i < count && m_ok; ++i)
                    skip(element);
            } else if (count > max_size) { // and the product below can't overflow
                fail();
            } else {
                take(count * size_of(element)); // Arrays in arrays have no size and fail.
            }
        }

        bool read_to(std::uint64_t end)
        {
            if (end <= m_size)
                return true;
            auto const wanted = std::min(max_size, std::max({ end, 2 * m_size, first_size }));
            m_bytes.resize(wanted);
            while (m_size < wanted) {
                auto const got = ::read(m_file.get(), m_bytes.data() + m_size, wanted - m_size);
                if (got < 0 && errno == EINTR)
                    continue;
                if (got <= 0)
                    break;
                m_size += static_cast<std::uint64_t>(got);
            }
            return end <= m_size;
        }

        FileDescriptor m_file;
        bool m_ok;
        std::string m_bytes; // The first m_size bytes of it are the file's.
        std::uint64_t m_size = 0;
        std::uint64_t m_position = 0;
    };

    // What follows "GGUF". A head that we can't read has no entries and fails.
    std::uint64_t read_entry_count(HeadReader& head)
    {
        auto const version = head.number<std::uint32_t>();
        head.number<std::uint64_t>(); // how many tensors follow
        auto const entries = head.number<std::uint64_t>();
        if ((version == 2 || version == 3) && entries <= max_entries)
            return entries;
        head.fail();
        return 0;
    }

}

std::optional<GgufMetadata> read_gguf_metadata(std::filesystem::path const& path, GgufWanted wanted)
{
    HeadReader head { path };
    if (head.take(4) != "GGUF")
        return std::nullopt;
    auto const entries = read_entry_count(head);

    GgufMetadata metadata;
    for (std::uint64_t i = 0; i < entries && head.ok(); ++i) {
        auto const key = head.text();
        auto const type = head.number<ValueType>();
        if (key == "general.architecture") {
            metadata.architecture = head.text_or_skip(type);
            auto const known = std::ranges::find(speech_architectures, metadata.architecture.value_or(""));
            metadata.unknown_architecture = known == std::end(speech_architectures);
            if (wanted == GgufWanted::SpeechModel && metadata.unknown_architecture)
                return std::nullopt;
        } else if (key == "general.name") {
            metadata.name = head.text_or_skip(type);
        } else if (key == "general.languages") {
            metadata.languages = head.texts_or_skip(type);
        } else if (key == "stt.variant") {
            metadata.variant = head.text_or_skip(type);
        } else if (key == "stt.capability.streaming") {
            metadata.streaming = head.flag_or_skip(type);
        } else if (key == "stt.capability.translate") {
            metadata.translate = head.flag_or_skip(type);
        } else if (key == "stt.capability.lang_detect") {
            metadata.lang_detect = head.flag_or_skip(type);
        } else {
            head.skip(type);
        }
    }
    if (!head.ok() || (wanted == GgufWanted::SpeechModel && metadata.unknown_architecture))
        return std::nullopt;
    return metadata;
}

std::optional<ModelFamily> read_model_family(std::filesystem::path const& path)
{
    HeadReader head { path };
    auto const magic = head.take(4);
    if (magic == "lmgg") // Whisper's form before GGUF, which had fixed fields
        return ModelFamily { "whisper", false };
    if (magic != "GGUF")
        return std::nullopt;
    std::optional<std::string> name;
    bool is_for_us = false; // The files that tools/convert_whisper.py makes say their width.
    for (auto entries = read_entry_count(head); entries > 0 && head.ok(); --entries) {
        auto const key = head.text();
        auto const type = head.number<ValueType>();
        if (key == "general.architecture")
            name = head.text_or_skip(type);
        else
            head.skip(type);
        is_for_us |= key == "whisper.width";
        if (head.ok() && name && (name != "whisper" || is_for_us))
            return ModelFamily { *name, can_run_family(*name) };
    }
    return head.ok() && name ? std::optional { ModelFamily { *name, false } } : std::nullopt;
}

}
