#include "src/text_clean_up/chinese_script.h"
#include "libs/base/log.h"
#include "libs/base/text.h"

#include <algorithm>
#include <mutex>

#include <opencc/DictEntry.hpp>
#include <opencc/Exception.hpp>
#include <opencc/MarisaDict.hpp>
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

    constexpr auto log_target = "tarvo_app_lib::chinese_script";

    // The characters that only one of the two scripts has, read from OpenCC's dictionaries at the first use.
    class OwnCharacters {
    public:
        explicit OwnCharacters(char const* dictionary)
            : m_dictionary(dictionary)
        {
        }

        bool any_in(std::string_view text)
        {
            std::call_once(m_is_loaded, [this] { load(); });
            return m_others && std::ranges::any_of(code_points(text), [this](char32_t c) {
                if (!is_han(c))
                    return false;
                std::string character;
                append_code_point(character, c);
                auto const found = m_others->Match(character.data(), character.size());
                // The surname 范 is written so in both scripts, though one of its meanings is 範.
                if (found.IsNull())
                    return false;
                auto const others = found.Get()->Values();
                return std::ranges::find(others, character) == others.end();
            });
        }

    private:
        void load()
        {
            try {
                auto const path = fmt::format("{}/{}.ocd2", OPENCC_DATA, m_dictionary);
                m_others = opencc::SerializableDict::NewFromFile<opencc::MarisaDict>(path);
            } catch (opencc::Exception const& e) { // not a std::exception
                log_error(log_target, "Failed to read OpenCC dictionary: {}", e.what());
            }
        }

        char const* m_dictionary;
        std::once_flag m_is_loaded;
        opencc::MarisaDictPtr m_others; // what each character may be in the other script
    };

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
    static Converter to_taiwan { "s2tw" }, to_hong_kong { "s2hk" }, from_taiwan { "tw2sp" }, from_hong_kong { "hk2s" },
        to_taiwans_words { "s2twp" };
    static OwnCharacters simplified { "STCharacters" }, traditional { "TSCharacters" };
    if (kind == ChineseText::NotChinese)
        return text;
    // A text that is in the user's script already would get wrong words: 程序 is one thing in Taiwan and another in the
    // mainland.
    switch (script) {
    case ChineseScript::AsTranscribed:
        return text;
    case ChineseScript::Simplified: {
        if (kind == ChineseText::Cantonese)
            return from_hong_kong.convert(std::move(text));
        auto const is_from_mainland = simplified.any_in(text);
        if (traditional.any_in(text)) // Of a text in both scripts only the characters are converted, not the words.
            return (is_from_mainland ? from_hong_kong : from_taiwan).convert(std::move(text));
        // Where the characters don't tell, the words may.
        return is_from_mainland || to_taiwans_words.convert(text) != text ? text : from_taiwan.convert(text);
    }
    case ChineseScript::TraditionalTw:
        return simplified.any_in(text) ? to_taiwan.convert(std::move(text)) : text;
    case ChineseScript::TraditionalHk:
        return simplified.any_in(text) ? to_hong_kong.convert(std::move(text)) : text;
    }
    std::unreachable();
}

}
