#include "libs/base/record.h"

#include <cmath>
#include <limits>

#include <gtest/gtest.h>

using namespace std::string_literals;

namespace sorvek {

// A small world with one member for each rule.
namespace {

    enum class Script : std::uint8_t { Latin, HongKong };

    struct Provider { // Only the last two may be missing.
        std::string id;
        std::string label;
        bool editable = false;
        std::optional<std::string> endpoint;
    };

    struct Device { // As an array it needs all its members.
        std::string name;
        std::optional<std::uint64_t> index;
    };

    struct Key {
        std::string clear;
    };

    struct Options {
        Script script = Script::Latin;
        std::uint16_t channel = 7;
        std::int8_t drafts = -1;
        std::uint64_t limit = 5;
        float volume = 1.1F;
        double threshold = 0.18;
        float p = std::numeric_limits<float>::quiet_NaN();
        std::optional<std::vector<std::string>> words;
        std::map<std::string, Key> keys;
        std::string language;
        std::optional<std::string> gpu;
        std::filesystem::path path;
        Json extra;
    };

    std::string user_language() { return "de"; }

    bool read_limit(ValueReader& reader, Json const& value, std::uint64_t& into)
    {
        return reader.read_unsigned(value, into, "usize");
    }

    bool read_gpu(ValueReader& reader, Json const& value, std::optional<std::string>& into)
    {
        if (value.number())
            return true;
        return value.boolean() ? reader.refuse(value, "no device") : reader.read(value, into);
    }

    struct Done { };
    struct Failed {
        std::string text;
    };
    struct Fed {
        Device device;
        std::optional<std::string> text;
    };
    using Reply = std::variant<Done, Failed, Device, Fed>;

    struct Waiting { };
    struct Running {
        int percent = 0;
    };
    using Job = std::variant<Waiting, Running>;

}

template<>
Type const& type_of<Script>()
{
    static constexpr EnumName names[] = {
        { "latin", Script::Latin },
        EnumName::alias("traditional", Script::HongKong),
        { "hong_kong", Script::HongKong },
    };
    static constexpr Type type = enumeration<Script>("Script", "", names);
    return type;
}

template<>
Type const& type_of<Provider>()
{
    static constexpr Field fields[] = {
        field<&Provider::id>("id", "", Field::Required),
        field<&Provider::label>("label", "", Field::Required | Field::Secret),
        field<&Provider::editable>("editable", ""),
        field<&Provider::endpoint>("endpoint", "", Field::Secret),
    };
    static constexpr Type type = record<Provider>("Provider", "", fields);
    return type;
}

template<>
Type const& type_of<Device>()
{
    static constexpr Field fields[] = {
        field<&Device::name>("name", "", Field::Required),
        field<&Device::index>("index", ""),
    };
    static constexpr Type type = record<Device>("Device", "", fields, Type::ShortArray::Fails);
    return type;
}

template<>
Type const& type_of<Key>()
{
    static constexpr Type type = text_type<Key, [](std::string const& text) { return Key { text }; },
        [](Key const& key, bool stored) { return stored ? "sealed:" + key.clear : key.clear; }>();
    return type;
}

template<>
Type const& type_of<Options>()
{
    static constexpr Field fields[] = {
        field<&Options::script>("script", ""),
        field<&Options::channel>("channel", ""),
        field<&Options::drafts>("drafts", ""),
        field<&Options::limit>("limit", "").read_by<read_limit>(),
        field<&Options::volume>("volume", ""),
        field<&Options::threshold>("threshold", ""),
        field<&Options::p>("p", "").read_by<read_float_or_nan>(),
        field<&Options::words>("words", "", Field::Secret),
        field<&Options::keys>("keys", "", Field::Secret),
        field<&Options::language>("language", "").absent_is<user_language>(),
        field<&Options::gpu>("gpu", "").read_by<read_gpu>(),
        field<&Options::path>("path", ""),
        field<&Options::extra>("extra", ""),
    };
    static constexpr Type type = record<Options>("Options", "", fields);
    return type;
}

template<>
Type const& type_of<Fed>()
{
    static constexpr Field fields[] = {
        field<&Fed::device>("device", "", Field::Required),
        field<&Fed::text>("text", ""),
    };
    static constexpr Type type = record<Fed>("Fed", "", fields, Type::ShortArray::Fails);
    return type;
}

template<>
Type const& type_of<Reply>()
{
    static constexpr Variant variants[] = {
        variant<Reply, Done>("Ok"),
        variant<Reply, &Failed::text>("Error"),
        variant<Reply, Device>("Loaded"),
        variant_with_fields<Reply, Fed>("Fed"),
    };
    static constexpr Type type = union_type<Reply>("Reply", "", variants);
    return type;
}

template<>
Type const& type_of<Running>()
{
    static constexpr Field fields[] = { field<&Running::percent>("percent", "", Field::Required) };
    static constexpr Type type = record<Running>("Running", "", fields);
    return type;
}

template<>
Type const& type_of<Job>()
{
    static constexpr Variant variants[]
        = { variant<Job, Waiting>("queued"), variant_with_fields<Job, Running>("running") };
    static constexpr Type type = union_type<Job>("Job", "", variants, "state");
    return type;
}

namespace {

    // What a text reads as, written again; or the error of the tree, which has no position.
    template<typename T>
    std::string reread(std::string const& text)
    {
        auto const tree = parse_json<Json>(text);
        if (!tree)
            return tree.error().message;
        auto const value = read_json<T>(*tree);
        return value ? json_text(*value) : value.error().message;
    }

    struct Case {
        char const* text;
        char const* result;
    };

    template<typename T>
    void expect(std::initializer_list<Case> cases)
    {
        for (auto const& c : cases)
            EXPECT_EQ(reread<T>(c.text), c.result) << c.text;
    }

    // One member of Options, alone.
    void expect_member(std::string const& key, std::initializer_list<Case> cases)
    {
        for (auto const& c : cases) {
            auto const tree = parse_json<Json>("{\"" + key + "\":" + c.text + "}");
            auto const options = read_json<Options>(*tree);
            auto const result
                = options ? json_text((*parse_json<Json>(json_text(*options)))[key]) : options.error().message;
            EXPECT_EQ(result, c.result) << key << " " << c.text;
        }
    }

}

TEST(Record, ObjectsAndArrays)
{
    expect<Provider>({
        { R"({"label":"b","x":{"id":[1]},"id":"a"})", R"({"id":"a","label":"b","editable":false,"endpoint":null})" },
        { R"({"id":"a","label":"b","endpoint":"c"})", R"({"id":"a","label":"b","editable":false,"endpoint":"c"})" },
        { R"({"id":"a","id":"b","label":"c"})", "duplicate field `id`" },
        { R"({"editable":true})", "missing field `id`" },
        { R"({"editable":null})", "invalid type: null, expected a boolean" }, // before the missing ones
        { R"(["a","b"])", R"({"id":"a","label":"b","editable":false,"endpoint":null})" },
        { R"(["a","b",true,null])", R"({"id":"a","label":"b","editable":true,"endpoint":null})" },
        { R"(["a"])", "invalid length 1, expected struct Provider with 4 elements" },
        { R"(["a","b",true,null,5])", "invalid length 5, expected fewer elements in array" },
        { R"(["a",2,true,null,5])", "invalid type: integer `2`, expected a string" },
        { R"("a")", "invalid type: string \"a\", expected struct Provider" },
    });
    expect<Device>({
        { R"({"name":"a"})", R"({"name":"a","index":null})" },
        { R"(["a",1])", R"({"name":"a","index":1})" },
        { R"(["a"])", "invalid length 1, expected struct Device with 2 elements" },
    });
    expect<std::vector<Device>>({
        { R"([["a",1],5])", "invalid type: integer `5`, expected struct Device" },
        { R"({})", "invalid type: map, expected a sequence" },
    });
}

TEST(Record, Members)
{
    expect_member("channel",
        { { "65535", "65535" }, { "65536", "invalid value: integer `65536`, expected u16" },
            { "-1", "invalid value: integer `-1`, expected u16" },
            { "300.0", "invalid type: floating point `300.0`, expected u16" },
            { "3e2", "invalid type: floating point `300.0`, expected u16" },
            { "\"5\"", "invalid type: string \"5\", expected u16" }, { "null", "invalid type: null, expected u16" } });
    expect_member("drafts",
        { { "-128", "-128" }, { "-129", "invalid value: integer `-129`, expected i8" },
            { "128", "invalid value: integer `128`, expected i8" } });
    expect_member("limit",
        { { "18446744073709551615", "18446744073709551615" },
            { "18446744073709551616", "invalid type: floating point `1.8446744073709552e+19`, expected usize" },
            { "-1", "invalid value: integer `-1`, expected usize" } });
    expect_member("volume",
        { { "3", "3.0" }, { "0.9", "0.9" }, { "true", "invalid type: boolean `true`, expected f32" },
            { "null", "invalid type: null, expected f32" } });
    expect_member("threshold", { { "1e300", "1e+300" }, { "-0.25", "-0.25" } });
    expect_member(
        "p", { { "null", "null" }, { "0.5", "0.5" }, { "\"x\"", "invalid type: string \"x\", expected f32" } });
    expect_member("words",
        { { "null", "null" }, { "[]", "[]" }, { R"(["b","a","b",""])", R"(["b","a","b",""])" },
            { R"(["b",1])", "invalid type: integer `1`, expected a string" },
            { R"("b")", "invalid type: string \"b\", expected a sequence" } });
    expect_member("keys",
        { { R"({"b":"1","a":"2","b":"3"})", R"({"a":"2","b":"3"})" },
            { "[]", "invalid type: sequence, expected a map" },
            { R"({"a":[]})", "invalid type: sequence, expected a string" } });
    expect_member("script",
        { { R"("hong_kong")", R"("hong_kong")" }, { R"("traditional")", R"("hong_kong")" },
            { R"({"hong_kong":null})", R"("hong_kong")" },
            { R"({"hong_kong":1})", "invalid type: integer `1`, expected unit" },
            { R"({"x":1})", "unknown variant `x`, expected one of `latin`, `traditional`, `hong_kong`" },
            { R"("Latin")", "unknown variant `Latin`, expected one of `latin`, `traditional`, `hong_kong`" },
            { R"({"latin":null,"x":null})", "invalid value: map, expected map with a single key" },
            { "{}", "invalid value: map, expected map with a single key" },
            { "null", "invalid type: null, expected string or map" } });
    expect_member("gpu",
        { { "2.5", "null" }, { "\"\"", "\"\"" }, { "false", "no device" },
            { "[]", "invalid type: sequence, expected a string" } });
    expect_member("path", { { R"("/a/ö")", R"("/a/ö")" } });
    expect_member("extra",
        { { R"({"b":1,"a":[1.0,-1,"x",null,false],"b":2})", R"({"b":1,"a":[1.0,-1,"x",null,false],"b":2})" } });
}

TEST(Record, Unions)
{
    expect<Reply>({
        { R"("Ok")", R"("Ok")" },
        { R"({"Ok":null})", R"("Ok")" },
        { R"({"Ok":1})", "invalid type: integer `1`, expected unit" },
        { R"({"Error":"x"})", R"({"Error":"x"})" },
        { R"({"Error":"x","Ok":null})", "invalid value: map, expected map with a single key" },
        { R"("Error")", "invalid type: unit variant, expected newtype variant" },
        { R"("Fed")", "invalid type: unit variant, expected struct variant" },
        { R"({"Loaded":["a",2]})", R"({"Loaded":{"name":"a","index":2}})" },
        { R"({"Fed":{"device":{"name":"a"}}})", R"({"Fed":{"device":{"name":"a","index":null},"text":null}})" },
        { R"({"Fed":{"text":null}})", "missing field `device`" },
        { R"({"Fed":[["a",1]]})", "invalid length 1, expected struct variant Reply::Fed with 2 elements" },
        { R"({"Fed":5})", "invalid type: integer `5`, expected struct variant Reply::Fed" },
        { R"({"fed":5})", "unknown variant `fed`, expected one of `Ok`, `Error`, `Loaded`, `Fed`" },
        { "7", "invalid type: integer `7`, expected string or map" },
    });
    expect<Job>({
        { R"({"state":"queued"})", R"({"state":"queued"})" },
        { R"({"percent":4,"state":"running"})", R"({"state":"running","percent":4})" },
        { R"({"state":"running"})", "missing field `percent`" },
        { R"({"percent":4})", "missing field `state`" },
        { R"({"state":"x"})", "unknown variant `x`, expected `queued` or `running`" },
    });
}

TEST(Record, AbsentMembersKeepTheirFirstValue)
{
    EXPECT_EQ(reread<Options>("{}"),
        R"({"script":"latin","channel":7,"drafts":-1,"limit":5,"volume":1.1,"threshold":0.18,"p":null,"words":null,)"
        R"("keys":{},"language":"de","gpu":null,"path":"","extra":null})");
}

TEST(Record, TextErrorsNameThePlace)
{
    struct {
        std::string text;
        char const* message;
    } const cases[] = {
        { "[{\"name\":\"a\"},\n {\"name\" : 5}]", "invalid type: integer `5`, expected a string at line 2 column 12" },
        { "[{\"name\":\"a\"},{}]", "missing field `name` at line 1 column 15" },
        { "  ", "EOF while parsing a value at line 1 column 3" },
        { "[{\"name\":\"a", "EOF while parsing an object at line 1 column 12" },
        { "[", "EOF while parsing a list at line 1 column 2" },
        { "[] \t\r\n ", nullptr },
        { "[] []", "trailing characters at line 1 column 4" },
        { "[{\"name\":secret}]", "expected value at line 1 column 10" },
        { "[{\"name\":\"\xff\"}]", "expected value at line 1 column 11" },
        { "[[\"a\",1,2]]", "invalid length 3, expected fewer elements in array at line 1 column 2" },
    };
    for (auto const& c : cases) {
        auto const result = parse_json<std::vector<Device>>(c.text);
        EXPECT_EQ(result ? "" : result.error().message, c.message ? c.message : "") << c.text;
    }
}

TEST(Record, ErrorsForTheLogQuoteNothing)
{
    for (auto const* text : {
             R"({"script":"4711"})",
             R"({"script":{"4711":null}})",
             R"({"words":"4711"})",
             R"({"words":[4711]})",
             R"({"keys":{"4711":4711.5}})",
             R"({"channel":"4711"})",
             R"({"channel":4711000})",
             R"({"channel":-4711})",
             R"({"channel":4711)",
             R"({"channel":"4711)",
         }) {
        auto const result = parse_json<Options>(text);
        ASSERT_FALSE(result) << text;
        EXPECT_FALSE(result.error().log_message.contains("4711")) << result.error().log_message;
        EXPECT_EQ(result.error().for_log().kind, Error::Kind::Malformed);
    }
}

TEST(Record, DepthCountsOnlyWhereItIsRead)
{
    auto const nested = [](std::size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
    EXPECT_TRUE(parse_json<Json>(nested(128)));
    EXPECT_EQ(parse_json<Options>("{\"extra\":" + nested(128) + "}").error().message,
        "recursion limit exceeded at line 1 column 137"); // the object is a level too
    EXPECT_TRUE(parse_json<Options>("{\"unknown\":" + nested(1'000'000) + ",\"channel\":1}"));
    EXPECT_FALSE(parse_json<Options>(std::string(5'000'000, '[')));
}

TEST(Record, Forms)
{
    Options options;
    options.script = Script::HongKong;
    options.volume = std::numeric_limits<float>::infinity();
    options.words = { "secret \"word\"", "" };
    options.keys = { { "openai", { "sk-1" } }, { "groq", {} } };
    options.path = "/a";
    options.extra = Json::Object { { "b", 1 }, { "a", Json::Array {} } };
    EXPECT_EQ(log_text(options),
        "Options { script: HongKong, channel: 7, drafts: -1, limit: 5, volume: inf, threshold: 0.18, p: nan, "
        "words: Some([\"[REDACTED]\", \"\"]), keys: {\"groq\": \"\", \"openai\": \"[REDACTED]\"}, language: \"\", gpu: "
        "None, "
        "path: \"/a\", extra: {\"b\": 1, \"a\": []} }");
    EXPECT_EQ(log_text(Reply { Fed { { "a", 1 }, "b" } }),
        "Fed { device: Device { name: \"a\", index: Some(1) }, text: Some(\"b\") }");
    EXPECT_EQ(log_text(Reply { Failed { "b" } }), "Error(\"b\")");
    EXPECT_EQ(log_text(Reply { Done {} }), "Ok");

    options.volume = 1.1F;
    EXPECT_EQ(json_text(stored_json(options)),
        R"({"channel":7,"drafts":-1,"extra":{"a":[],"b":1},"gpu":null,"keys":{"groq":"sealed:","openai":"sealed:sk-1"},)"
        R"("language":"","limit":5,"p":null,"path":"/a","script":"hong_kong","threshold":0.18,"volume":1.100000023841858,)"
        R"("words":["secret \"word\"",""]})");
    EXPECT_EQ(read_json<Options>(stored_json(options))->volume, 1.1F);

    EXPECT_EQ(pretty_json_text(Reply { Fed { { "a", 1 }, {} } }),
        "{\n  \"Fed\": {\n    \"device\": {\n      \"name\": \"a\",\n      \"index\": 1\n    },\n    \"text\": null\n  "
        "}\n}");
    EXPECT_EQ(pretty_json_text(std::vector<Device> {}), "[]");
}

TEST(Record, TextsAndFloats)
{
    EXPECT_EQ(
        json_text("\"\\/\b\f\n\r\t\x01\x1f\x7f\0ö€𝄞"s), "\"\\\"\\\\/\\b\\f\\n\\r\\t\\u0001\\u001f\x7f\\u0000ö€𝄞\"");
    // Cut off, overlong, surrogate, beyond the last character.
    EXPECT_EQ(json_text(std::string("a\xe2\x82|\xc0\x80|\xed\xa0\x80|\xf4\x90\x80\x80|\xff")), "\"a�|��|���|����|�\"");
    struct {
        float value;
        char const* text;
    } const floats[] = { { 1, "1.0" }, { 0, "0.0" }, { 100000, "100000.0" }, { 1.1F, "1.1" }, { 1e-7F, "1e-07" },
        { -0.25F, "-0.25" }, { 3.4028235e38F, "3.4028235e+38" }, { NAN, "null" } };
    for (auto const& c : floats)
        EXPECT_EQ(json_text(c.value), c.text);
}

TEST(Record, EnumNames)
{
    EXPECT_EQ(enum_name(Script::HongKong), "hong_kong");
    EXPECT_EQ(enum_value<Script>("traditional"), Script::HongKong);
    EXPECT_EQ(enum_value<Script>("x"), std::nullopt);
}

TEST(Json, Members)
{
    auto tree = *parse_json<Json>(R"({"b":[{"c":"text"}],"a":1,"a":2})");
    EXPECT_EQ(*tree["b"][0]["c"].text(), "text");
    EXPECT_TRUE(tree["b"][1]["c"]["d"].is_null());
    EXPECT_EQ(tree["a"].integer(), 2);
    tree.sort_keys();
    EXPECT_EQ(json_text(tree), R"({"a":2,"b":[{"c":"text"}]})");
    tree.set("a", "new");
    tree.set("0", 1.5);
    EXPECT_TRUE(tree.erase("b"));
    EXPECT_FALSE(tree.erase("b"));
    EXPECT_EQ(json_text(tree), R"({"a":"new","0":1.5})");
}

}
