#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <string_view>

// How much two words are alike. All of them are in ASCII letters and digits, letters in lower case.
namespace sorvek {

// The same four characters for words that sound alike in English: "a420" for "alise" and "alice". Empty for a word with
// digits.
std::string soundex(std::string_view word);
// Whether two names are the same one, spelled differently: "Catherine" and "Katherine", but not "Michael" and "Michelle".
bool is_same_name(std::string_view, std::string_view);
// The sounds are those of soundex(), the letters those of an EditDistance.
bool sound_alike(std::string_view sound, std::string_view other, std::size_t n_different_letters);

// Counts the letters to insert, delete or replace between one phrase and many words, by Myers's algorithm: a column
// of the usual table is one machine word, which makes 500 custom words affordable at each word of a text.
class EditDistance {
public:
    // At most 64 ASCII characters, at least one.
    explicit EditDistance(std::string_view phrase)
        : m_length(phrase.size())
    {
        for (std::size_t i = 0; i < phrase.size(); ++i)
            m_places[static_cast<std::size_t>(phrase[i])] |= std::uint64_t { 1 } << i;
    }

    std::size_t to(std::string_view word) const;

private:
    std::size_t m_length;
    std::array<std::uint64_t, 128> m_places {}; // of each character in the phrase
};

}
