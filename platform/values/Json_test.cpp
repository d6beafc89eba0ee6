/*
 * Compares written and read JSON with expected values, and feeds the reader text that it must
 * refuse. The limits on depth and on the number of values are tried from both sides.
 */
#include "platform/values/Json.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

std::string nested(std::size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); }

TEST(Json, ReadsAndWritesEveryKind) {
    const struct {
        Value value;
        std::string text;
    } cases[] = {
        {Value(), "null"},
        {Array{true, false, Array{}, Dictionary{}}, "[true,false,[],{}]"},
        {Array{0, INT64_MIN, UINT64_MAX}, "[0,-9223372036854775808,18446744073709551615]"},
        {Array{0.1, -2.0, 1e300}, "[0.1,-2.0,1e+300]"},
        {std::string("\"\\\n\x01\0/日本", 12), R"("\"\\\n\u0001\u0000/日本")"},
        {Dictionary{{"b", Dictionary{{"", 1}}}, {"a", "x"}}, R"({"a":"x","b":{"":1}})"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        // One pair serves both ways, so the text must be exactly what write gives, with sorted
        // keys: "a" comes first although it was given second.
        EXPECT_EQ(json::write(c.value), c.text);
        EXPECT_EQ(*json::read(c.text), c.value);
    }
}

TEST(Json, ReadsOtherSpellings) {
    // The key "a" comes twice and the array wins, being last. 1E2 is expected as the double 100.0,
    // not as an integer.
    EXPECT_EQ(*json::readDictionary(" {\"a\" : 1,\r\n\t\"a\": [ 1E2 , 25e-2 ] } "),
              (Dictionary{{"a", Array{100.0, 0.25}}}));
    EXPECT_EQ(*json::read(R"("\u00E9\ud83d\ude00\/")"), Value("é😀/"));
    // One above the largest unsigned 64-bit number, so it becomes a double, 2 to the power of 64.
    EXPECT_EQ(*json::read("18446744073709551616"), Value(0x1p64));
    EXPECT_TRUE(json::read(nested(valueDepthMax)));
    EXPECT_FALSE(json::readDictionary("[]"));
}

TEST(Json, WritesValidTextForWhatItCannotHold) {
    EXPECT_EQ(json::write(Array{NAN, -INFINITY, "a\xFF", Bytes{1, 2, 3}, Date{0}, Endpoint{}}),
              "[null,null,\"a\uFFFD\",\"AQID\",\"1970-01-01T00:00:00Z\",null]");
}

TEST(Json, RefusesWhatIsMalformed) {
    const std::string cases[] = {
        "",
        "1 2",
        "01",
        "+1",
        "1.",
        ".5",
        "1e",
        "-",
        "1e999",
        "NaN",
        "True",
        "[1,]",
        "[1 2]",
        "{1:2}",
        R"({"a":1,})",
        R"({"a" 1})",
        "\"\n\"",
        "\"\xFF\"",
        R"("\x")",
        R"("\u12g4")",
        R"("\ud83d")",
        R"("\ude00")",
        R"("\ud83d\u0041")",
        nested(valueDepthMax + 1),
        std::string(100'000, '['),
    };
    // The message shows 80 characters at most, as one of the texts has 100'000.
    for (const auto& text : cases) EXPECT_FALSE(json::read(text)) << text.substr(0, 80);

    EXPECT_TRUE(json::read("[1,[2]]", 4));
    EXPECT_FALSE(json::read("[1,[2]]", 3));

    const std::string_view whole = R"({"a":[1.5e3,true,"\ud83d\ude00\n"],"b":null})";
    ASSERT_TRUE(json::read(whole));
    // The closing brace is the last byte, so no shorter beginning is complete. The cuts also fall
    // inside the escapes, the number and the words.
    for (std::size_t size = 0; size < whole.size(); ++size) EXPECT_FALSE(json::read(whole.substr(0, size))) << size;
}

}  // namespace
