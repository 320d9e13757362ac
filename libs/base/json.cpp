/*
 * Gives access to JSON values, parses text into them and writes strings and numbers as JSON.
 * parse_tree() lets the tokeniser of nlohmann/json send events to a TreeBuilder, which keeps
 * finished values on one stack and folds them into their container when it closes. A
 * CountingIterator reports the reading position to the builder, so that values carry their place
 * in the text; position_text() turns a place into line and column. Objects are lists of members in
 * order and may hold a key twice, in which case the last one counts.
 */
#include "libs/base/json.h"
#include "libs/base/json_text.h"
#include "libs/base/text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <nlohmann/json.hpp>

namespace sorvek {

bool Json::operator==(Json const& other) const { return m_value == other.m_value; }

std::optional<bool> Json::boolean() const
{
    auto const* value = std::get_if<bool>(&m_value);
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<std::uint64_t> Json::unsigned_integer() const
{
    // Nothing is converted: a Float gives nothing here, even if it is whole.
    auto const* value = std::get_if<std::uint64_t>(&m_value);
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<std::int64_t> Json::integer() const
{
    if (auto const* negative = std::get_if<std::int64_t>(&m_value))
        return *negative;
    auto const* value = std::get_if<std::uint64_t>(&m_value);
    // The unsigned range is twice as wide: 9223372036854775808 and above give nothing instead of a
    // negative number.
    if (value && std::in_range<std::int64_t>(*value))
        return static_cast<std::int64_t>(*value);
    return {};
}

std::optional<double> Json::number() const
{
    switch (kind()) {
    case Kind::Unsigned:
        // Above 2^53 not every integer has a double of its own, so large ones may be rounded.
        return static_cast<double>(std::get<std::uint64_t>(m_value));
    case Kind::Negative:
        return static_cast<double>(std::get<std::int64_t>(m_value));
    case Kind::Float:
        return std::get<double>(m_value);
    default:
        return {};
    }
}

// Lookups return a reference, so what they give for a missing member or index has to outlive the
// call.
static Json const null_value;

Json const& Json::operator[](std::string_view key) const
{
    auto const* member = find(key);
    return member ? *member : null_value;
}

Json const& Json::operator[](std::size_t index) const
{
    auto const* items = array();
    return items && index < items->size() ? (*items)[index] : null_value;
}

// The other find() changes nothing itself, so casting const away only lets both share one search.
Json const* Json::find(std::string_view key) const { return const_cast<Json*>(this)->find(key); }

Json* Json::find(std::string_view key)
{
    if (auto* members = object())
        for (auto member = members->rbegin(); member != members->rend(); ++member)
            if (member->key == key)
                return &member->value;
    return nullptr;
}

void Json::set(std::string_view key, Json value)
{
    // A present key keeps its position among the members; a new one goes to the end. On a value
    // that is no object std::get throws.
    if (auto* present = find(key))
        *present = std::move(value);
    else
        std::get<Object>(m_value).push_back({ std::string(key), std::move(value) });
}

bool Json::erase(std::string_view key)
{
    auto* members = object();
    // Removes every member of that name: with the last one alone gone, find() would bring up an
    // earlier duplicate.
    return members && std::erase_if(*members, [&](auto const& member) { return member.key == key; }) > 0;
}

void Json::sort_keys()
{
    if (auto* items = array())
        for (auto& item : *items)
            item.sort_keys();
    auto* members = object();
    if (!members)
        return;
    for (auto& member : *members)
        member.value.sort_keys();
    // Sorted backwards the last of repeated keys comes first, and is the one that unique keeps.
    std::ranges::reverse(*members);
    // Must be stable, or the reversed order of equal keys is lost. Keys b:1, a:2, b:3 become b:3,
    // a:2, b:1 when reversed, then a:2, b:3, b:1 when sorted, and unique leaves a:2, b:3.
    std::ranges::stable_sort(*members, {}, &Member::key);
    auto const repeated = std::ranges::unique(*members, {}, &Member::key);
    members->erase(repeated.begin(), repeated.end());
}

}

namespace sorvek::detail {

namespace {

    // Tells how far the tokeniser has read, which its events don't.
    class CountingIterator {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = char;
        using difference_type = std::ptrdiff_t;
        using pointer = char const*;
        using reference = char const&;

        CountingIterator(char const* at, char const** seen)
            : m_at(at)
            , m_seen(seen)
        {
        }
        reference operator*() const { return *m_at; }
        // Each step writes the position to the shared place. Reading and comparing leave it alone.
        CountingIterator& operator++()
        {
            *m_seen = ++m_at;
            return *this;
        }
        CountingIterator operator++(int)
        {
            auto const before = *this;
            ++*this;
            return before;
        }
        bool operator==(CountingIterator const& other) const { return m_at == other.m_at; }

    private:
        char const* m_at;
        // Points into the TreeBuilder, so all copies that the tokeniser makes of the iterator
        // report to one place.
        char const** m_seen;
    };

    // Receives the tokeniser's events. It needs no recursion, so no text can exhaust the stack.
    class TreeBuilder {
    public:
        // Keeps pointers into the text, which must outlive the builder.
        TreeBuilder(std::string_view text)
            : m_begin(text.data())
            , m_size(text.size())
            , m_seen(text.data())
            , m_before(text.data())
        {
        }

        bool null() { return add({}); }
        bool boolean(bool value) { return add(value); }
        bool number_integer(std::int64_t value) { return add(value); }
        bool number_unsigned(std::uint64_t value) { return add(value); }
        bool number_float(double value, std::string const&) { return add(value); }
        // Below the greatest depth values are dropped, so the string isn't even copied.
        bool string(std::string const& value) { return m_skipped ? true : add(value); }
        bool binary(nlohmann::json::binary_t const&) { return false; } // JSON text has none.

        bool key(std::string const& name)
        {
            // While skipping, m_key still holds the name of the outermost skipped container, which
            // close() needs; names from inside must not overwrite it.
            if (!m_skipped)
                m_key = name;
            // The value's place is counted from behind its key, not from behind the previous
            // value.
            m_before = m_seen;
            return true;
        }
        bool start_object(std::size_t) { return open(true); }
        bool start_array(std::size_t) { return open(false); }
        bool end_object() { return close(); }
        bool end_array() { return close(); }

        bool parse_error(std::size_t position, std::string const&, nlohmann::json::exception const&)
        {
            // The tokeniser counts characters from 1, the place counts from 0.
            error = ParseError { "expected value", position ? position - 1 : 0 };
            // A position beyond the size means that the text ended too early. For "[1" it is 3
            // with a size of 2, and the open array makes it "EOF while parsing a list". In "1 2"
            // the position lies within the text and a value is already complete, so the 2 is
            // trailing.
            if (position <= m_size) {
                if (is_complete())
                    error->message = "trailing characters";
            } else if (m_open.empty()) {
                error->message = "EOF while parsing a value";
            } else {
                error->message = m_open.back().is_object ? "EOF while parsing an object" : "EOF while parsing a list";
            }
            return false;
        }

        // Only after a parse without error: then the whole text has been folded into the first
        // entry.
        Json take() { return std::move(m_done.front().value); }

        char const** seen() { return &m_seen; }
        std::optional<ParseError> error;

    private:
        struct Open {
            bool is_object;
            std::uint32_t place;
            std::size_t first; // of its values in m_done
            std::string key;
        };

        bool is_complete() const { return m_open.empty() && !m_skipped && !m_done.empty(); }
        std::uint32_t place() const { return static_cast<std::uint32_t>(m_before - m_begin); }

        bool add(Json value)
        {
            if (!m_skipped) {
                // Set before m_before moves on, as place() is derived from it.
                value.set_place(place());
                m_done.push_back({ std::move(m_key), std::move(value) });
            }
            m_before = m_seen;
            return true;
        }

        bool open(bool is_object)
        {
            // At the greatest depth a container is only counted, not opened. Its place is noted
            // when the count leaves 0, so those nested inside don't change it.
            if (m_skipped || m_open.size() == Json::max_depth) {
                if (!m_skipped++)
                    m_skipped_place = place();
            } else {
                m_open.push_back({ is_object, place(), m_done.size(), std::move(m_key) });
            }
            m_before = m_seen;
            return true;
        }

        bool close()
        {
            m_before = m_seen;
            if (m_skipped) {
                // Two skipped containers, one inside the other, count 1, 2, 1, 0. Only the step to
                // 0 adds a value: a single TooDeep in place of the outer one and all it held.
                if (!--m_skipped) {
                    m_done.push_back({ std::move(m_key), Json::TooDeep {} });
                    m_done.back().value.set_place(m_skipped_place);
                }
                return true;
            }
            auto closed = std::move(m_open.back());
            m_open.pop_back();
            // All from here to the end belongs to the closing container, since inner ones have
            // already become one value each. For [1,[2,3]] the stack holds 1, 2, 3 when the inner
            // array closes, with first at 1, and then 1, [2,3].
            auto const first = m_done.begin() + static_cast<std::ptrdiff_t>(closed.first);
            Json container;
            if (closed.is_object) {
                container = Json::Object(std::make_move_iterator(first), std::make_move_iterator(m_done.end()));
            } else {
                Json::Array items;
                items.reserve(m_done.size() - closed.first);
                for (auto item = first; item != m_done.end(); ++item)
                    items.push_back(std::move(item->value));
                container = std::move(items);
            }
            // The emptied members have to go before the container takes their position. The push
            // may also move the storage, after which `first` is no longer valid.
            m_done.erase(first, m_done.end());
            container.set_place(closed.place);
            m_done.push_back({ std::move(closed.key), std::move(container) });
            return true;
        }

        char const* m_begin;
        std::size_t m_size;
        char const* m_seen;   // end of what was read
        char const* m_before; // end of what was read before the current value
        std::string m_key;
        std::vector<Open> m_open;
        std::vector<Json::Member> m_done; // finished values whose container is still open
        std::size_t m_skipped = 0;        // open containers below the greatest depth
        std::uint32_t m_skipped_place = 0;
    };

}

std::optional<ParseError> parse_tree(std::string_view text, Json& into)
{
    TreeBuilder builder(text);
    auto const* const end = text.data() + text.size();
    nlohmann::json::sax_parse(
        CountingIterator(text.data(), builder.seen()), CountingIterator(end, builder.seen()), &builder);
    // Errors come through the builder, so the result of sax_parse() isn't needed. On failure
    // `into` keeps its old value.
    if (builder.error)
        return std::move(builder.error);
    into = builder.take();
    return {};
}

std::string position_text(std::string_view text, std::size_t place)
{
    // The place lies right behind what was read before the value.
    while (place < text.size() && std::string_view(" \t\r\n,:").contains(text[place]))
        ++place;
    auto const before = text.substr(0, place);
    auto const line = 1 + std::ranges::count(before, '\n');
    auto const last_break = before.rfind('\n');
    auto const column = last_break == before.npos ? before.size() + 1 : before.size() - last_break;
    return " at line " + std::to_string(line) + " column " + std::to_string(column);
}

void append_quoted(std::string& out, std::string_view text)
{
    out += '"';
    std::size_t copied = 0;
    // Unchanged stretches are copied in one go: `copied` is how far the input has been dealt with,
    // and each replacement first appends what lies between.
    auto const replace = [&](std::size_t at, std::size_t size, std::string_view by) {
        out.append(text, copied, at - copied).append(by);
        copied = at + size;
    };
    for (std::size_t i = 0; i < text.size();) {
        auto const c = static_cast<unsigned char>(text[i]);
        if (c >= 0x80) {
            auto rest = text.substr(i);
            // What take_code_point() reports as U+FFFD is written as that character, so its
            // original bytes don't reach the output. A genuine U+FFFD is replaced by itself.
            auto const is_replaced = take_code_point(rest) == 0xFFFD;
            auto const size = text.size() - i - rest.size();
            if (is_replaced)
                replace(i, size, "\uFFFD");
            i += size;
            continue;
        }
        if (c == '"' || c == '\\') {
            // Size 0 inserts the backslash only; the character itself follows with the next
            // stretch.
            replace(i, 0, "\\");
        } else if (c < 0x20) {
            constexpr char short_names[] = "btn\0fr"; // for 8 to 13
            constexpr std::string_view hex = "0123456789abcdef";
            char const escape[] = { '\\', 'u', '0', '0', hex[c >> 4], hex[c & 15] };
            if (c >= 8 && c <= 13 && short_names[c - 8])
                replace(i, 1, std::string { '\\', short_names[c - 8] });
            else
                replace(i, 1, { escape, sizeof escape });
        }
        ++i;
    }
    out.append(text, copied).append(1, '"');
}

// A template, so that a float gets the shortest digits that identify it as a float: 0.1f gives
// 0.1, where its value as a double would give 0.10000000149011612.
template<typename Float>
static void append_any_float(std::string& out, Float value)
{
    // JSON has no way to write infinity or NaN.
    if (!std::isfinite(value)) {
        out += "null";
        return;
    }
    auto const magnitude = std::abs(value);
    // 1e15 is written as 1000000000000000.0, but 1e16 as 1e+16. The limits also keep the plain
    // form short enough for the buffer.
    auto const plain = magnitude == 0 || (magnitude >= Float(1e-5) && magnitude < Float(1e16));
    char digits[64];
    auto const end = std::to_chars(
        digits, std::end(digits), value, plain ? std::chars_format::fixed : std::chars_format::scientific)
                         .ptr;
    std::string_view const text(digits, static_cast<std::size_t>(end - digits));
    out += text;
    // Without the fraction 2.0 would be written as 2, and reading it back would give an integer
    // instead of a Float.
    if (plain && !text.contains('.'))
        out += ".0";
}

void append_float(std::string& out, double value) { append_any_float(out, value); }
void append_float(std::string& out, float value) { append_any_float(out, value); }

}
