#include "engine/speech/english_writer.h"
#include "engine/speech/word_list.h"
#include <algorithm>
#include <utility>

namespace ostrel {

namespace {

    constexpr std::int64_t sentence_pause_ms = 500;
    constexpr std::size_t shortest_sentence = 3;

    constexpr std::string_view hardly_ever_last
        = "the a an and or but if as of to in on at by for from with into than then that which who whose because so "
          "very "
          "just quite really even also only my your his her its our their this these those some any every each no "
          "another "
          "such i we he she they you're i'm we're they're he's she's it's that's there's what's let's i've we've "
          "they've "
          "i'll we'll you'll i'd is are was were be been am has have had do does did don't doesn't didn't isn't aren't "
          "can "
          "can't could will won't would should must may might gonna when while where how why what whether until unless "
          "since although though between under during without about like example know um uh er mean not never make "
          "makes "
          "get gets got put take";
    constexpr std::string_view often_first = "i i'm i've i'll i'd we we're we've we'll he he's she she's they they're "
                                             "it it's this that's these there there's "
                                             "you you're what what's how why when if do did so now well yes yeah no oh "
                                             "okay ok hey thanks thank please maybe "
                                             "however anyway after once let let's look remember my our the don't make "
                                             "ask try keep find take give tell show "
                                             "check wait send call";

    constexpr std::string_view before_questions = "and but so well oh hey okay ok now then yeah hi hello";
    constexpr std::string_view asking_verbs
        = "do does did is are was were am can could will would should shall has have don't doesn't didn't isn't aren't "
          "wasn't weren't can't couldn't won't wouldn't shouldn't hasn't haven't";
    constexpr std::string_view asked_about = "i you he she it we they there this that these those the my your his her "
                                             "our their anyone someone everyone anybody "
                                             "somebody everybody";

    // Lines with the names that the recogniser knows, in the order of their small letters. One text, and not a pointer
    // to each, which would have to be relocated whenever the engine is loaded.
    constexpr std::string_view names =
#include "english_names.inc"
        ;

    char to_small(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }

    // The name as it is written. Empty if the word is none.
    std::string_view find_name(std::string_view word)
    {
        std::size_t begin = 0;
        auto end = names.size();
        while (begin < end) {
            auto const middle = begin + (end - begin) / 2;
            auto const line = middle == 0 ? 0 : names.rfind('\n', middle - 1) + 1;
            auto const name = names.substr(line, names.find('\n', line) - line);
            auto const order = std::lexicographical_compare_three_way(word.begin(), word.end(), name.begin(),
                name.end(), [](char wanted, char found) { return wanted <=> to_small(found); });
            if (order == 0)
                return name;
            if (order < 0)
                end = line;
            else
                begin = line + name.size() + 1;
        }
        return {};
    }

    // Names whose words mean something else on their own.
    bool is_name_of_two(std::string_view first, std::string_view second)
    {
        struct Pair {
            std::string_view first;
            std::string_view second;
        };
        static constexpr Pair pairs[] = {
            { "new", "york zealand jersey mexico orleans hampshire delhi england guinea" },
            { "north south east west",
                "america american africa african korea korean carolina dakota virginia vietnam ireland wales yorkshire "
                "asia "
                "europe sudan germany berlin" },
            { "united", "states kingdom nations" },
        };
        return std::ranges::any_of(
            pairs, [&](auto const& pair) { return is_one_of(first, pair.first) && is_one_of(second, pair.second); });
    }

    bool is_question(WordsAhead const& words)
    {
        std::size_t i = 0;
        while (i < 2 && is_one_of(words(i), before_questions))
            ++i;
        auto const first = words(i);
        if (is_one_of(first, "what's who's where's how's"))
            return true;
        if (is_one_of(first, "why where who how what when")) {
            auto const second = words(i + 1);
            return is_one_of(second, asking_verbs)
                || (first == "how" && is_one_of(second, "many much long often far about come old big"))
                || (first == "what" && is_one_of(second, "if about kind time sort happened happens"))
                || (first == "why" && second == "not");
        }
        if (!is_one_of(first, asking_verbs))
            return false;
        auto const second = words(i + 1);
        if (first == "do" || first == "have") // "do the dishes"
            return is_one_of(second, "i you we they");
        return is_one_of(second, asked_about) || !find_name(second).empty();
    }

    std::string capitalized(std::string word)
    {
        if (!word.empty() && word[0] >= 'a' && word[0] <= 'z')
            word[0] = static_cast<char>(word[0] - 'a' + 'A');
        return word;
    }

}

EnglishWriter::EnglishWriter(RunOptions const& options)
    : m_has_sentences(options.written)
    , m_has_figures(options.figures)
    , m_is_english(options.language.empty() || options.language == "en" || options.language.starts_with("en-"))
{
}

void EnglishWriter::hear(HeardWord word)
{
    m_waiting.push_back(std::move(word));
    m_utterance_has_ended = false;
}

void EnglishWriter::end_utterance() { m_utterance_has_ended = true; }

std::vector<WrittenWord> EnglishWriter::take()
{
    std::vector<WrittenWord> taken;
    while (!m_waiting.empty()) {
        bool lacks_words = false;
        auto phrase = write_next([&](std::size_t i) -> std::string_view {
            if (i < m_waiting.size())
                return m_waiting[i].text;
            lacks_words = lacks_words || !m_utterance_has_ended;
            return {};
        });
        if (lacks_words)
            break;
        if (phrase.words.front().mark_before) {
            m_sentence_start.clear();
            m_sentence_length = 0;
        }
        auto const end = m_waiting.begin() + static_cast<std::ptrdiff_t>(phrase.n_heard);
        for (auto word = m_waiting.begin(); word != end; ++word) {
            if (++m_sentence_length <= 4) // A question is recognised by two words behind at most two others.
                m_sentence_start.push_back(word->text);
        }
        m_last = *(end - 1);
        m_waiting.erase(m_waiting.begin(), end);
        std::ranges::move(phrase.words, std::back_inserter(taken));
    }
    return taken;
}

char EnglishWriter::last_mark() const
{
    if (!m_has_sentences || m_sentence_length == 0)
        return 0;
    return m_is_english && is_question([&](std::size_t i) {
        return i < m_sentence_start.size() ? std::string_view { m_sentence_start[i] } : std::string_view {};
    })
        ? '?'
        : '.';
}

EnglishWriter::Phrase EnglishWriter::write_next(WordsAhead const& ahead) const
{
    auto const number = m_has_figures && m_is_english ? read_number(ahead, m_last.text) : NumberPhrase {};
    Phrase phrase { {}, std::max<std::size_t>(number.n_words, 1) };
    if (!number.figures.empty()) {
        phrase.words.push_back({ 0, number.figures, m_waiting.front().t0_ms, m_waiting[phrase.n_heard - 1].t1_ms });
    } else {
        for (std::size_t i = 0; i < phrase.n_heard; ++i)
            phrase.words.push_back({ 0, write_word(i, ahead), m_waiting[i].t0_ms, m_waiting[i].t1_ms });
    }
    auto& first = phrase.words.front();
    if (ends_sentence(ahead))
        first.mark_before = last_mark();
    if (m_has_sentences && (first.mark_before || m_sentence_length == 0))
        first.text = capitalized(std::move(first.text));
    return phrase;
}

bool EnglishWriter::ends_sentence(WordsAhead const& ahead) const
{
    return m_has_sentences && m_is_english && m_sentence_length >= shortest_sentence
        && m_waiting.front().t0_ms - m_last.t1_ms >= sentence_pause_ms && !is_one_of(m_last.text, hardly_ever_last)
        && (is_one_of(ahead(0), often_first) || is_question(ahead));
}

std::string EnglishWriter::write_word(std::size_t i, WordsAhead const& ahead) const
{
    auto const& word = m_waiting[i].text;
    auto const& before = i > 0 ? m_waiting[i - 1].text : m_last.text;
    if (!m_has_sentences || !m_is_english)
        return word;
    if (word == "i" || word.starts_with("i'"))
        return capitalized(word);
    if (auto const name = find_name(word); !name.empty())
        return std::string { name };
    if (word == "may" || word == "march")
        return is_one_of(before, "in since until last next early late during") ? capitalized(word) : word;
    if (is_name_of_two(before, word))
        return capitalized(word);
    bool const may_begin_name = is_one_of(word, "new north south east west united");
    return may_begin_name && is_name_of_two(word, ahead(i + 1)) ? capitalized(word) : word;
}

}
