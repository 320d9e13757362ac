#include "engine/speech/english_numbers.h"
#include "engine/speech/word_list.h"
#include <algorithm>
#include <cstdint>
#include <fmt/format.h>
#include <optional>
#include <span>
#include <vector>

namespace ostrel {

namespace {

    enum class Kind { Digit, Teen, Ten, Hundred, Scale, And, Point, Ordinal };
    struct NumberWord {
        std::string_view text;
        Kind kind;
        std::int64_t value;
    };
    constexpr NumberWord number_words[] = {
        { "oh", Kind::Digit, 0 },
        { "zero", Kind::Digit, 0 },
        { "one", Kind::Digit, 1 },
        { "two", Kind::Digit, 2 },
        { "three", Kind::Digit, 3 },
        { "four", Kind::Digit, 4 },
        { "five", Kind::Digit, 5 },
        { "six", Kind::Digit, 6 },
        { "seven", Kind::Digit, 7 },
        { "eight", Kind::Digit, 8 },
        { "nine", Kind::Digit, 9 },
        { "ten", Kind::Teen, 10 },
        { "eleven", Kind::Teen, 11 },
        { "twelve", Kind::Teen, 12 },
        { "thirteen", Kind::Teen, 13 },
        { "fourteen", Kind::Teen, 14 },
        { "fifteen", Kind::Teen, 15 },
        { "sixteen", Kind::Teen, 16 },
        { "seventeen", Kind::Teen, 17 },
        { "eighteen", Kind::Teen, 18 },
        { "nineteen", Kind::Teen, 19 },
        { "twenty", Kind::Ten, 20 },
        { "thirty", Kind::Ten, 30 },
        { "forty", Kind::Ten, 40 },
        { "fifty", Kind::Ten, 50 },
        { "sixty", Kind::Ten, 60 },
        { "seventy", Kind::Ten, 70 },
        { "eighty", Kind::Ten, 80 },
        { "ninety", Kind::Ten, 90 },
        { "hundred", Kind::Hundred, 100 },
        { "thousand", Kind::Scale, 1'000 },
        { "million", Kind::Scale, 1'000'000 },
        { "billion", Kind::Scale, 1'000'000'000 },
        { "and", Kind::And, 0 },
        { "point", Kind::Point, 0 },
        { "first", Kind::Ordinal, 1 },
        { "second", Kind::Ordinal, 2 },
        { "third", Kind::Ordinal, 3 },
        { "fourth", Kind::Ordinal, 4 },
        { "fifth", Kind::Ordinal, 5 },
        { "sixth", Kind::Ordinal, 6 },
        { "seventh", Kind::Ordinal, 7 },
        { "eighth", Kind::Ordinal, 8 },
        { "ninth", Kind::Ordinal, 9 },
        { "tenth", Kind::Ordinal, 10 },
        { "eleventh", Kind::Ordinal, 11 },
        { "twelfth", Kind::Ordinal, 12 },
        { "thirteenth", Kind::Ordinal, 13 },
        { "fourteenth", Kind::Ordinal, 14 },
        { "fifteenth", Kind::Ordinal, 15 },
        { "sixteenth", Kind::Ordinal, 16 },
        { "seventeenth", Kind::Ordinal, 17 },
        { "eighteenth", Kind::Ordinal, 18 },
        { "nineteenth", Kind::Ordinal, 19 },
        { "twentieth", Kind::Ordinal, 20 },
        { "thirtieth", Kind::Ordinal, 30 },
    };

    // Behind these the smallest numbers are figures too. Currencies, lengths, weights, degrees.
    constexpr std::string_view measures
        = "percent euro euros dollar dollars cent cents pound pounds pence franc francs yen rupees pesos millimeter "
          "millimeters centimeter centimeters meter meters kilometer kilometers inch inches feet yards mile miles gram "
          "grams "
          "kilo kilos kilogram kilograms ounce ounces ton tons tonnes degree degrees";

    constexpr std::string_view before_times = "at after by until till from before around about since";
    // What may follow a time: "at ten fifteen people" isn't about one.
    constexpr std::string_view after_times = "on in tomorrow today tonight and or to for sharp because monday tuesday "
                                             "wednesday thursday friday saturday sunday "
                                             "i you he she it we they";

    constexpr std::string_view decades = "twenties thirties forties fifties sixties seventies eighties nineties";

    NumberWord const* find_number_word(std::string_view text)
    {
        auto const* const found = std::ranges::find(number_words, text, &NumberWord::text);
        return found == std::end(number_words) ? nullptr : found;
    }

    using Run = std::span<NumberWord const>;

    bool is_digit(std::string_view text)
    {
        auto const* const word = find_number_word(text);
        return word && word->kind == Kind::Digit;
    }

    bool is_below_hundred(NumberWord const* word)
    {
        return word && (word->kind == Kind::Digit || word->kind == Kind::Teen || word->kind == Kind::Ten);
    }

    // Whether the "and" at `i` is inside a number, as in "one hundred and two", and not between two: "one hundred and
    // two hundred".
    bool is_inside_number(WordsAhead const& ahead, std::size_t i, Kind last)
    {
        if ((last != Kind::Hundred && last != Kind::Scale) || !is_below_hundred(find_number_word(ahead(i + 1))))
            return false;
        auto end = i + 2;
        while (is_below_hundred(find_number_word(ahead(end))))
            ++end;
        auto const* const next = find_number_word(ahead(end));
        return !next || (next->kind != Kind::Hundred && (next->kind != Kind::Scale || last == Kind::Hundred));
    }

    std::vector<NumberWord> read_run(WordsAhead const& ahead, std::string_view before)
    {
        std::vector<NumberWord> run;
        auto const belongs = [&](NumberWord const& word) {
            auto const i = run.size();
            if (word.kind == Kind::And)
                return i > 0 && before != "between" && is_inside_number(ahead, i, run.back().kind);
            if (word.kind == Kind::Point)
                return i > 0 && is_digit(ahead(i + 1));
            if (word.text == "oh" && i == 0) // "Oh, two things" begins with none.
                return is_digit(ahead(1)) && is_digit(ahead(2)) && is_digit(ahead(3));
            return word.text != "oh" || run.back().kind == Kind::Digit || is_digit(ahead(i + 1));
        };
        while (run.empty() || run.back().kind != Kind::Ordinal) {
            auto const* const word = find_number_word(ahead(run.size()));
            if (!word || !belongs(*word))
                break;
            run.push_back(*word);
        }
        return run;
    }

    // The readers below take what they understand off the run.

    std::optional<std::int64_t> take_below_hundred(Run& run)
    {
        if (run.empty() || !is_below_hundred(&run[0]) || run[0].text == "oh")
            return {};
        auto value = run[0].value;
        bool const has_more
            = run[0].kind == Kind::Ten && run.size() > 1 && run[1].kind == Kind::Digit && run[1].value > 0;
        if (has_more)
            value += run[1].value;
        run = run.subspan(has_more ? 2 : 1);
        return value;
    }

    std::optional<std::int64_t> take_below_thousand(Run& run)
    {
        auto value = take_below_hundred(run);
        if (!value || run.empty() || run[0].kind != Kind::Hundred)
            return value;
        *value *= 100;
        run = run.subspan(1);
        auto rest = run;
        if (!rest.empty() && rest[0].kind == Kind::And)
            rest = rest.subspan(1);
        if (auto const more = take_below_hundred(rest)) {
            *value += *more;
            run = rest;
        }
        return value;
    }

    std::optional<std::int64_t> take_cardinal(Run& run)
    {
        std::int64_t sum = 0;
        for (auto scale = std::int64_t { 1'000'000'000'000 };;) {
            auto rest = run;
            if (sum > 0 && !rest.empty() && rest[0].kind == Kind::And)
                rest = rest.subspan(1);
            auto const value = take_below_thousand(rest);
            if (!value)
                return sum > 0 ? std::optional(sum) : std::nullopt;
            run = rest;
            if (run.empty() || run[0].kind != Kind::Scale || run[0].value >= scale)
                return sum + *value;
            scale = run[0].value;
            sum += *value * scale;
            run = run.subspan(1);
        }
    }

    std::string digits(Run run)
    {
        std::string text;
        for (auto const& word : run)
            text += static_cast<char>('0' + word.value);
        return text;
    }

    bool are_digits(Run run)
    {
        return std::ranges::all_of(run, [](auto const& word) { return word.kind == Kind::Digit; });
    }

    // "five thirty", "five oh five"
    std::string time_of_day(Run run)
    {
        auto const hour = run[0].value;
        if (!is_below_hundred(&run[0]) || hour < 1 || hour > 12)
            return {};
        run = run.subspan(1);
        if (run.size() == 2 && run[0].text == "oh" && run[1].kind == Kind::Digit)
            return fmt::format("{}:0{}", hour, run[1].value);
        auto const minute = take_below_hundred(run);
        return minute && run.empty() && *minute >= 10 && *minute < 60 ? fmt::format("{}:{}", hour, *minute)
                                                                      : std::string {};
    }

    // "nineteen eighty four", "nineteen oh four"
    std::string year(Run run)
    {
        auto const century = run[0].value;
        if (!is_below_hundred(&run[0]) || century < 13 || century > 20)
            return {};
        run = run.subspan(1);
        if (run.size() == 2 && run[0].text == "oh" && run[1].kind == Kind::Digit)
            return fmt::format("{}0{}", century, run[1].value);
        auto const rest = take_below_hundred(run);
        return rest && run.empty() && *rest >= 10 ? fmt::format("{}{}", century, *rest) : std::string {};
    }

    std::string ordinal(Run run, std::string_view before)
    {
        auto value = run.back().value;
        if (run.size() == 2 && run[0].kind == Kind::Ten && value < 10)
            value += run[0].value;
        else if (run.size() > 1 || value < 11 || before == "a") // "a twentieth" is a part.
            return {};
        if (run.size() == 2 && run.back().text == "second") // may be a length of time
            return {};
        auto const last = value > 20 ? value % 10 : 0;
        return fmt::format("{}{}", value, last == 1 ? "st" : last == 3 ? "rd" : "th");
    }

    std::string cardinal(Run run, bool is_measured)
    {
        auto rest = run;
        if (auto const value = take_below_thousand(rest)) { // "5 million", "3.5 million"
            std::string fraction;
            if (!rest.empty() && rest[0].kind == Kind::Point) {
                auto const end
                    = std::ranges::find_if(rest.subspan(1), [](auto const& word) { return word.kind != Kind::Digit; });
                auto const n_digits = static_cast<std::size_t>(end - rest.begin()) - 1;
                fraction = "." + digits(rest.subspan(1, n_digits));
                rest = rest.subspan(1 + n_digits);
            }
            if (rest.size() == 1 && rest[0].kind == Kind::Scale && (rest[0].value > 1000 || !fraction.empty()))
                return fmt::format("{}{} {}", *value, fraction, rest[0].text);
            if (!fraction.empty())
                return rest.empty() ? fmt::format("{}{}", *value, fraction) : std::string {};
        }
        auto const value = take_cardinal(run);
        if (!value || !run.empty() || (*value < 10 && !is_measured))
            return {};
        auto text = fmt::format("{}", *value);
        if (*value >= 10'000) {
            for (auto i = text.size(); i > 3;)
                text.insert(i -= 3, ",");
        }
        return text;
    }

}

NumberPhrase read_number(WordsAhead const& ahead, std::string_view before)
{
    auto const run = read_run(ahead, before);
    if (run.empty())
        return {};
    NumberPhrase phrase { run.size() };
    auto const next = ahead(run.size());
    if (run.back().kind == Kind::Ordinal) {
        phrase.figures = ordinal(run, before);
        return phrase;
    }
    if (run.size() > 3 && are_digits(run)) {
        phrase.figures = digits(run);
        return phrase;
    }
    if (before == "past" || next == "past" || is_one_of(next, decades)) // "half past ten", "the nineteen eighties"
        return phrase;
    if (next == "am" || next == "pm") {
        phrase.figures = time_of_day(run);
        if (run.size() == 1 && run[0].value >= 1 && run[0].value <= 12)
            phrase.figures = fmt::format("{}", run[0].value);
        return phrase;
    }
    if (is_one_of(before, before_times) && (next.empty() || is_one_of(next, after_times)))
        phrase.figures = time_of_day(run);
    bool const is_measured = is_one_of(next, measures);
    if (phrase.figures.empty() && !is_measured)
        phrase.figures = year(run);
    if (phrase.figures.empty())
        phrase.figures = cardinal(run, is_measured);
    return phrase;
}

}
