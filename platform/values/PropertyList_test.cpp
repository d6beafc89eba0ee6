/*
 * Tests both forms by writing values and reading them back, by reading lists put together by hand,
 * and by giving the reader broken or oversized ones that it must refuse. binaryList() makes lists
 * the writer never would, with objects that are named often or name themselves. nested() gives
 * values at the allowed depth and one past it.
 */
#include "platform/values/PropertyList.h"

#include <gtest/gtest.h>

namespace {

// The whole numbers take 1, 1, 2, 4, 8, 8 and 16 bytes in the binary form, and 300 bytes need a
// count behind the marker. The last text needs UTF-16 there and, in XML, references for its
// special characters.
const Value sample = Dictionary{
    {"array", Array{true, false, Array{}, Dictionary{}, ""}},
    {"bytes", Bytes(300, 7)},
    {"date", Date{1767225600}},
    {"numbers", Array{0, 255, 256, 70000, -1, INT64_MIN, UINT64_MAX, 0.1}},
    {"text <&>", "é\r\n日本語 😀 and more than fifteen characters"},
};

Value nested(int depth) { return depth == 0 ? Value(1) : Value(Array(1, nested(depth - 1))); }

// A binary list with one-byte offsets and references, whose root is the first object.
Bytes binaryList(const std::vector<Bytes>& objects) {
    Bytes data = toBytes("bplist00"), table;
    for (const Bytes& object : objects) {
        // One byte per offset means that each object must start below 256; only the last one may
        // be long.
        table.push_back(data.size());
        append(data, object);
    }
    const std::size_t tableStart = data.size();
    append(data, table);
    for (std::size_t field : {std::size_t{0x0101}, objects.size(), std::size_t{0}, tableStart})
        appendBigEndian(data, field, 8);
    return data;
}

TEST(PropertyList, BothFormsKeepEveryKindAndSurviveDamage) {
    for (const auto format : {plist::Format::binary, plist::Format::xml}) {
        const Bytes data = *plist::write(sample, format);
        EXPECT_EQ(*plist::read(data), sample);
        EXPECT_EQ(*plist::read(*plist::write(nested(valueDepthMax), format)), nested(valueDepthMax));
        // Stops before the last byte, since XML without its final line feed is still whole. A list
        // with one changed byte may be readable, so then only the kinds and the depth of the
        // result are tested.
        for (std::size_t at = 0; at + 1 < data.size(); ++at) {
            EXPECT_FALSE(plist::read(ByteView(data).first(at))) << at;
            Bytes damaged = data;
            damaged[at] ^= 0x5F;
            if (const auto read = plist::read(damaged)) {
                EXPECT_TRUE(plist::canHold(*read));
            }
        }
    }
}

TEST(PropertyList, ReadsWhatOthersWrite) {
    const Value expected = Dictionary{{"a", Array{"x", "x"}}, {"f", 1.5}};
    // Object 5 is named twice and must come out as two texts. It is UTF-16 although ASCII would
    // do, and 1.5 comes as a four-byte real, which the writer does not use.
    EXPECT_EQ(
        *plist::read(binaryList(
            {{0xD2, 1, 2, 3, 4}, {0x51, 'a'}, {0x51, 'f'}, {0xA2, 5, 5}, {0x22, 0x3F, 0xC0, 0, 0}, {0x61, 0, 'x'}})),
        expected);
    EXPECT_EQ(*plist::read(asBytes(R"(<?xml version="1.0"?><!DOCTYPE plist PUBLIC "a" "b"><plist version="1.0"><dict>
        <!-- a comment --><key>f</key><real> 1.5 </real>
        <key>&#97;</key><array><string>&#x78;</string><string><![CDATA[x]]></string></array></dict></plist>)")),
              expected);
}

TEST(PropertyList, RefusesHostileInput) {
    std::vector<Bytes> doubling;
    // Each array names the next one twice, so 60 arrays of three bytes unfold to 2^60 booleans.
    for (std::uint8_t next = 1; next <= 60; ++next) doubling.push_back({0xA2, next, next});
    doubling.push_back({0x09});
    const auto repeated = [](std::string text, std::string_view piece, int count) {
        while (count--) text += piece;
        return toBytes(text);
    };

    // The huge count is 2^63 entries of two one-byte references each, whose size in bytes would
    // wrap to 0.
    const std::pair<const char*, Bytes> cases[] = {
        {"a cycle", binaryList({{0xA1, 0}})},
        {"2^60 values", binaryList(doubling)},
        {"a huge count", binaryList({{0xDF, 0x13, 0x80, 0, 0, 0, 0, 0, 0, 0}})},
        {"a missing object", binaryList({{0xA1, 9}})},
        {"a number as key", binaryList({{0xD1, 1, 1}, {0x10, 1}})},
        {"deep nesting", repeated("<plist>", "<array>", 10'000)},
        // Searching for each one's end would take hours.
        {"comments without an end", repeated("<plist><string>", "<!--", 1'000'000)},
        {"raw texts without an end", repeated("<plist><string>", "<![CDATA[]", 1'000'000)},
        {"a declared entity", toBytes(R"(<!DOCTYPE p [<!ENTITY e "x">]><plist><true/></plist>)")},
        {"an unknown entity", toBytes("<plist><string>&e;</string></plist>")},
    };
    for (const auto& [name, data] : cases) EXPECT_FALSE(plist::read(data)) << name;
}

TEST(PropertyList, BoundsWhatAStrangersListMayHold) {
    const Value value = Dictionary{{"a", Array(3, true)}, {"b", 1}};
    // The dictionary, its two keys, their two values and the three elements of the array.
    constexpr std::size_t values = 1 + 2 + 2 + 3;
    for (const auto format : {plist::Format::binary, plist::Format::xml}) {
        EXPECT_EQ(*plist::read(*plist::write(value, format), values), value);
        EXPECT_FALSE(plist::read(*plist::write(value, format), values - 1));
    }
    // The count 200 follows the marker as a one-byte integer, and all 200 references name object
    // 1: with the array itself, 201 values.
    Bytes oftenNamed{0xAF, 0x10, 200};
    oftenNamed.resize(oftenNamed.size() + 200, 1);
    EXPECT_EQ(*plist::read(binaryList({oftenNamed, {0x09}}), 201), Value(Array(200, true)));
    EXPECT_FALSE(plist::read(binaryList({oftenNamed, {0x09}}), 200));

    Bytes longText{0x6F, 0x11, 0x40, 0};  // 16,384 letters of two bytes
    for (int letter = 0; letter < 0x4000; ++letter) append(longText, Bytes{0x04, 0x30});
    // Each copy is 32,768 bytes of UTF-8. The list has 33,017 bytes, which allows 1,114,610: 34
    // copies fit, the 35th is refused.
    EXPECT_FALSE(plist::read(binaryList({oftenNamed, longText})));
}

TEST(PropertyList, RefusesToWriteWhatItCannotHold) {
    for (const Value& value :
         {Value(), Value(Array{Uuid{}}), Value(Dictionary{{"k", Endpoint{}}}), nested(valueDepthMax + 1)})
        EXPECT_FALSE(plist::write(value));
}

}  // namespace
