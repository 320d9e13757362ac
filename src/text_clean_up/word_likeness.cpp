#include "src/text_clean_up/word_likeness.h"

namespace sorvek {

std::string soundex(std::string_view word)
{
    static constexpr std::string_view codes = "01230129022455012623019202"; // from "a" to "z"
    std::string sound;
    for (char const c : word) {
        if (c < 'a' || c > 'z')
            return {};
        auto const code = !sound.empty() ? codes[static_cast<std::size_t>(c - 'a')]
            : c == 'c' || c == 'q'       ? 'k' // "Cubernetes"
                                         : c;
        if (code != '9' && (sound.empty() || sound.back() != code)) // "h" and "w" don't part equal sounds,
            sound += code;
    }
    std::erase(sound, '0'); // vowels do.
    sound.resize(4, '0');
    return sound;
}

// Words with fewer than three consonant sounds are like too many others: "Theo" like "the" and "to", "Tim" like
// "them" and "time". With a vowel before two of them, a single letter may differ.
bool sound_alike(std::string_view sound, std::string_view other, std::size_t n_different_letters)
{
    if (sound != other || sound.empty() || sound[2] == '0')
        return false;
    return sound[3] != '0' || !std::string_view { "aeiouyhw" }.contains(sound[0]) || n_different_letters == 1;
}

// One way to write each sound.
static std::string spell_by_sound(std::string_view name)
{
    auto const is_vowel = [](char c) { return std::string_view { "aeiou" }.contains(c); };
    std::string spelled;
    for (std::size_t i = 0; i < name.size(); ++i) {
        auto const next = i + 1 < name.size() ? name[i + 1] : ' ';
        auto c = name[i];
        if (c == 'p' && next == 'h')
            c = 'f';
        else if (c == 'c')
            c = next == 'e' || next == 'i' || next == 'y' ? 's' : 'k';
        else if (c == 'q')
            c = 'k';
        else if (c == 'y')
            c = 'i';
        else if (c == 'z')
            c = 's';
        if ((c == 'h' && i > 0) || spelled.ends_with(c)) // "Sarah", "Matt"
            continue;
        if (c == 'e' && next == ' ' && spelled.size() > 1 && !is_vowel(spelled.back())
            && !is_vowel(spelled[spelled.size() - 2]))
            continue; // "Clarke", but not "Danielle"
        spelled += c;
    }
    return spelled;
}

bool is_same_name(std::string_view name, std::string_view other)
{
    return spell_by_sound(name) == spell_by_sound(other);
}

std::size_t EditDistance::to(std::string_view word) const
{
    auto const last = std::uint64_t { 1 } << (m_length - 1);
    auto distance = m_length;
    auto higher = ~std::uint64_t { 0 }; // cells that are one more than the cell above them,
    std::uint64_t lower = 0;            // and one less
    for (char const c : word) {
        auto const equal = m_places[static_cast<std::size_t>(c)];
        auto const diagonal = (((equal & higher) + higher) ^ higher) | equal;
        auto grown = lower | ~(diagonal | higher); // cells that are one more than the cell before them,
        auto shrunk = higher & diagonal;           // and one less
        if (grown & last)
            ++distance;
        if (shrunk & last)
            --distance;
        grown = grown << 1 | 1;
        shrunk <<= 1;
        higher = shrunk | ~(equal | lower | grown);
        lower = grown & (equal | lower);
    }
    return distance;
}

}
