/*
 * Tests the typed reads of values and dictionaries, then takes values through the binary form and
 * archives and back, and last checks the numbers given to system errors. The binary and archive
 * tests try the limits from both sides: the largest input that must pass, and the next one that
 * must not.
 */
#include "platform/values/Value.h"

#include <gtest/gtest.h>

#include "platform/values/Archive.h"
#include "platform/values/Binary.h"

namespace {

TEST(Value, TypedReadsFallBackOnAnotherKindOrRange) {
    const Dictionary values{{"big", 1ll << 40}, {"flag", true}, {"minus", -1},
                            {"one", 1u},        {"real", 2.5},  {"text", "1"}};
    // 2^40 does not fit an int, so the fallback comes back; the same entry read as std::int64_t
    // gives the number.
    EXPECT_EQ(values.get("big", 7), 7);
    EXPECT_EQ(values.get("big", std::int64_t{0}), 1ll << 40);
    // -1 fits no unsigned type and is not wrapped round to a large number.
    EXPECT_EQ(values.get("minus", 7u), 7u);
    EXPECT_EQ(values.get("flag", 7), 1);
    EXPECT_EQ(values.get("one", 0.0), 1.0);
    EXPECT_EQ(values.get("real", 7), 2);
    EXPECT_EQ(values.get("text", 7), 7);
    EXPECT_FALSE(values.get("one", false));
    EXPECT_FALSE(values.get("text", false));
    EXPECT_EQ(values.get("absent", "none"), "none");
}

TEST(Value, OfEqualKeysTheLastWinsAndAPartMayReplaceItsWhole) {
    Value value = Dictionary{{"b", 1}, {"a", "inner"}, {"b", 2}};
    EXPECT_EQ(value.description(), R"({a = "inner", b = 2})");
    // The new value lies inside the dictionary that this assignment destroys, so it has to be
    // taken out first.
    value = value.as<Dictionary>()->at("a");
    EXPECT_EQ(value, "inner");
}

TEST(Binary, KeepsEveryKindAndRefusesEveryCut) {
    // One of each kind but a live object, which means something only inside its process.
    const Value value = Array{Value(),
                              true,
                              -5,
                              5u,
                              0.5,
                              "é",
                              Bytes{0, 1},
                              Date{3},
                              Uuid{{1, 2}},
                              Endpoint{1, 2},
                              Dictionary{{"error", archive(posixError(posix::noSpace))}}};
    Bytes data = binary::encode(value);
    EXPECT_EQ(binary::decode(data), value);
    EXPECT_EQ(binary::extentOf(value).size, data.size());
    // Each shorter beginning of the data must be refused, and below, so must one byte too many.
    for (std::size_t size = 0; size < data.size(); ++size) EXPECT_FALSE(binary::decode(ByteView(data).first(size)));
    data.push_back(0);
    EXPECT_FALSE(binary::decode(data));
}

TEST(Binary, BoundsDepthAndCounts) {
    // Wraps the number in arrays until the depth is exactly the maximum, which still decodes; one
    // more array does not.
    Value value = 1;
    while (binary::extentOf(value).depth < valueDepthMax) value = Array(1, value);
    EXPECT_TRUE(binary::decode(binary::encode(value)));
    EXPECT_FALSE(binary::decode(binary::encode(Array(1, value))));
    EXPECT_FALSE(binary::decode(*fromHex("0affffffff00")));
    // Counting the arrays too, each half makes valueCountMax / 2 - 1 values. Two of them, the
    // outer array and one boolean reach the maximum exactly, and a second boolean exceeds it.
    const Value half = Array(binary::valueCountMax / 2 - 2);
    EXPECT_TRUE(binary::decode(binary::encode(Array{half, half, true})));
    EXPECT_FALSE(binary::decode(binary::encode(Array{half, half, true, true})));
}

TEST(Archive, RefusesAClassThatIsNotAllowedAtAnyDepth) {
    const Error inner = statusError(-1, "inner");
    const Error outer = posixError(posix::cancelled).withUnderlying(inner);
    const Bytes data = archivedData(Archived{"Box", {{"content", Array{archive(outer)}}}});
    // Box is allowed, but the error in the array inside it is not, and that alone refuses the
    // whole.
    EXPECT_FALSE(unarchivedValue(data, {"Box"}));
    const Value read = *unarchivedValue(data, {"Box", Error::className});
    EXPECT_EQ(unarchive<Error>(read.as<Archived>()->fields.find<Array>("content")->at(0))->underlying(), inner);
    // The outermost object is a Box, so it does not read as an Error although the data was
    // accepted.
    EXPECT_FALSE(unarchive<Error>(read));
}

TEST(Error, UsesThePlatformsNumbers) {
    // The expected codes are fixed and need not be the system's own: ECONNRESET is 104 on Linux,
    // yet has to come out as 54.
    const std::pair<int, int> cases[] = {{ENOENT, 2},     {EALREADY, 37},  {ECONNRESET, 54},
                                         {ETIMEDOUT, 60}, {ECANCELED, 89}, {EBADMSG, 94},
                                         {EPROTO, 100},   {ENOSYS, 45},    {ENOKEY, 5}};
    for (const auto& [number, code] : cases) EXPECT_EQ(errnoError(number).code, code);
}

}  // namespace
