#include "src/text_clean_up/chinese_script.h"
#include "libs/base/log.h"
#include "libs/base/text.h"

#include <algorithm>
#include <mutex>

#include <opencc/Exception.hpp>
#include <opencc/SimpleConverter.hpp>

namespace sorvek {

namespace {
    bool is_han(char32_t c)
    {
        return (c >= 0x3400 && c <= 0x4DBF) || (c >= 0x4E00 && c <= 0x9FFF) || (c >= 0xF900 && c <= 0xFAFF)
            || (c >= 0x20000 && c <= 0x3134F);
    }

    bool is_kana(char32_t c)
    {
        // Chinese texts have the middle dot, U+30FB, too.
        return (c >= 0x3040 && c <= 0x30FF && c != 0x30FB) || (c >= 0x31F0 && c <= 0x31FF)
            || (c >= 0xFF66 && c <= 0xFF9F);
    }

    // One of OpenCC's standard conversions, read from its dictionaries at the first use.
    class Converter {
    public:
        explicit Converter(char const* name)
            : m_name(name)
        {
        }

        std::string convert(std::string text)
        {
            std::call_once(m_is_loaded, [this] { load(); });
            // OpenCC reads on behind a text that breaks off inside a character.
            return m_converter ? m_converter->Convert(to_valid_utf8(text)) : text;
        }

    private:
        void load()
        {
            constexpr auto log_target = "tarvo_app_lib::chinese_script";
            constexpr auto failure = "Failed to initialize OpenCC converter: {}. Keeping the original script.";
            try {
                // A bare name would be looked for in the working folder first.
                m_converter.emplace(fmt::format("{}/{}.json", OPENCC_DATA, m_name));
            } catch (opencc::Exception const& e) { // not a std::exception
                log_error(log_target, failure, e.what());
            }
        }

        char const* m_name;
        std::once_flag m_is_loaded;
        std::optional<opencc::SimpleConverter> m_converter; // Absent if that failed: it isn't tried again.
    };
}

ChineseText classify_chinese_text(std::string_view text, LanguageEvidence const& evidence)
{
    auto const language = to_ascii_lower(evidence.language());
    auto const characters = code_points(text);
    if (language == "ko" || language == "ja" || std::ranges::none_of(characters, is_han)
        || std::ranges::any_of(characters, is_kana))
        return ChineseText::NotChinese;
    return language == "yue" ? ChineseText::Cantonese : ChineseText::Mandarin;
}

std::string convert_chinese_script(std::string text, ChineseText kind, ChineseScript script)
{
    static Converter to_taiwan { "s2tw" }, to_hong_kong { "s2hk" }, from_taiwan { "tw2sp" }, from_hong_kong { "hk2s" };
    if (kind == ChineseText::NotChinese)
        return text;
    switch (script) {
    case ChineseScript::AsTranscribed:
        return text;
    case ChineseScript::Simplified:
        return (kind == ChineseText::Cantonese ? from_hong_kong : from_taiwan).convert(std::move(text));
    case ChineseScript::TraditionalTw:
        return to_taiwan.convert(std::move(text));
    case ChineseScript::TraditionalHk:
        return to_hong_kong.convert(std::move(text));
    }
    std::unreachable();
}

}
