/*
 * Cuts foreign text to one short line and withholds it whole if it repeats something that was
 * sent. foreign_text() builds the line first, then compares it with each secret. Both sides are
 * reduced to lower-case letters and digits, so changed spacing, punctuation or case doesn't hide a
 * match; on the shown side JSON escapes are undone before that.
 */
#include "libs/base/foreign_text.h"

#include "libs/base/text.h"

#include <algorithm>
#include <charconv>

namespace sorvek {

namespace {
    constexpr std::size_t longest = 300; // characters
    constexpr std::size_t telling = 12;  // bytes

    // Servers quote a request in their own JSON: "\n" and "\u00e4" stand for characters there, whatever the number of
    // backslashes before them.
    std::string without_escapes(std::string_view text)
    {
        std::string result;
        while (!text.empty()) {
            if (text.front() != '\\') {
                result += text.front();
                text.remove_prefix(1);
                continue;
            }
            // Text that ends in backslashes gives npos, which min() turns into the rest of the
            // text.
            text.remove_prefix(std::min(text.find_first_not_of('\\'), text.size()));
            unsigned code = 0;
            if (text.size() >= 5 && text.front() == 'u'
                && std::from_chars(text.data() + 1, text.data() + 5, code, 16).ptr == text.data() + 5) {
                text.remove_prefix(5);
                unsigned low = 0;
                // 0x36 in the upper bits marks the first half of a surrogate pair, 0xd800 to
                // 0xdbff; 0x37 below marks the second, 0xdc00 to 0xdfff.
                auto const has_low_half
                    = code >> 10 == 0x36 && text.starts_with("\\") && text.find_first_not_of('\\') != text.npos;
                if (has_low_half) {
                    auto const rest = text.substr(text.find_first_not_of('\\'));
                    if (rest.size() >= 5 && rest.front() == 'u'
                        && std::from_chars(rest.data() + 1, rest.data() + 5, low, 16).ptr == rest.data() + 5
                        && low >> 10 == 0x37) {
                        // For d83d and de00: 0x10000 + 0xf400 + 0x200 is 0x1f600.
                        code = 0x10000 + ((code & 0x3ff) << 10) + (low & 0x3ff);
                        text = rest.substr(5);
                    }
                }
                append_code_point(result, code);
            } else if (!text.empty()) {
                // The comparison counts as 1 or 0: the n of "\n" goes, or it would stand between
                // the letters around it, but a quote or any other character stays for the next
                // round.
                text.remove_prefix(std::string_view { "nrtbf" }.find(text.front()) != std::string_view::npos);
                result += ' ';
            }
        }
        return result;
    }

    std::string letters_and_digits(std::string_view text)
    {
        std::string result;
        while (!text.empty())
            if (auto const c = take_code_point(text); is_alphanumeric(c))
                append_code_point(result, c);
        return to_lower(result);
    }

    bool gives_away(std::string_view shown, std::string_view secret)
    {
        // A short secret has no stretch of 12 bytes to compare, so it must appear whole. An empty
        // one matches nothing, or every text would be withheld.
        if (secret.size() < telling)
            return !secret.empty() && shown.find(secret) != shown.npos;
        for (std::size_t i = 0; i + telling <= shown.size(); ++i)
            if (secret.find(shown.substr(i, telling)) != secret.npos)
                return true;
        return false;
    }
}

std::string foreign_text(std::string_view text, std::span<std::string_view const> sent)
{
    std::string shown;
    auto rest = trim(text);
    // Counts characters, not bytes, so none is cut in half.
    for (std::size_t i = 0; i < longest && !rest.empty(); ++i) {
        auto const c = take_code_point(rest);
        append_code_point(shown, c < ' ' ? U' ' : c);
    }
    if (!rest.empty())
        shown += "…";
    // Only what would be shown is compared; a secret beyond the cut can't come back.
    auto const letters = letters_and_digits(without_escapes(shown));
    for (auto const secret : sent)
        if (gives_away(letters, letters_and_digits(secret)))
            return "[REDACTED]";
    return shown;
}

}
