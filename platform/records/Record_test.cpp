/*
 * Tests the records through two small classes: exact bytes for encoding, a table of odd and broken
 * input for decoding, and random input for the round trip. The rest pins down what an absent field
 * may show, and how assigning, merging, comparing, hashing and describing treat presence.
 */
#include "platform/records/Record.h"

#include <gtest/gtest.h>

#include <random>

namespace {

// clang-format off
PROTO_RECORD(Sample,
    (1, u32, count)
    (2, i32, level)
    (3, boolean, flag)
    (4, text, name)
    (5, bytes, secret)
    (6, u64, size)
    (16, i64, offset));
// Has the same first field as Sample, so that only the class tells two empty records apart.
PROTO_RECORD(Twin, (1, u32, count));
// clang-format on

std::string repeated(std::string_view text, int count) {
    std::string result;
    while (count-- > 0) result += text;
    return result;
}

TEST(Record, WritesWhatIsPresentInOrder) {
    Sample sample;
    EXPECT_EQ(sample.data(), Bytes{});

    // Assigned from the last field to the first, to show that the table sets the order of the
    // bytes.
    sample.offset = INT64_MIN;
    sample.size = 300;
    sample.secret = Bytes{0xFF};
    sample.name = "";
    sample.flag = false;
    sample.level = -1;
    sample.count = UINT32_MAX;
    // Field by field: 300 is ac02, its low seven bits with the continuation bit and then 2. The -1
    // takes ten bytes because it is widened to 64 bits. False and the empty text are written as
    // 1800 and 2200, and field 16 is the first whose key needs two bytes, 8001.
    EXPECT_EQ(toHex(sample.data()), "08ffffffff0f10ffffffffffffffffff01180022002a01ff30ac02800180808080808080808001");
    EXPECT_EQ(proto::decode<Sample>(sample.data()), sample);
    EXPECT_EQ(sample.dictionary(), (Dictionary{{"count", UINT32_MAX},
                                               {"level", -1},
                                               {"flag", false},
                                               {"name", ""},
                                               {"secret", Bytes{0xFF}},
                                               {"size", 300u},
                                               {"offset", INT64_MIN}}));
}

TEST(Record, ReadsAStrangersBytes) {
    const struct {
        const char* name;
        std::string in;
        // The record written again, or nothing if decode() must refuse the input. In
        // 88808080800105 the number is 2^32 + 1, which cut to 32 bits would be field 1. In 0a05
        // the key announces a length, but count is a number and takes 05 as its varint. In 3b44
        // group 7 meets the end of group 8.
        std::optional<std::string> out;
    } cases[] = {
        {"no bytes", "", ""},
        {"the last occurrence wins", "08010802", "0802"},
        {"the end of a group ends the record", "08010c1005", "0801"},
        {"a known field is read as its own kind", "0a05", "0805"},
        {"an endless varint is 0", "08" + repeated("80", 10) + "1001", "08001001"},
        {"the field number is compared whole", "88808080800105", ""},
        {"32 bits are kept", "088580808010", "0805"},
        {"a short -1 is widened", "10ffffffff0f", "10ffffffffffffffffff01"},
        {"a boolean looks at all bits", "18808080808001", "1801"},
        {"a long zero is false", "188000", "1800"},
        {"text that is not UTF-8", "2201412201ff0801", "0801"},
        {"unknown fields of every wire type", "38053901020304050607083a0241423d010203043b08073c0801", "0801"},
        {"deepest groups", repeated("3b", 32) + repeated("3c", 32), ""},
        {"groups too deep", repeated("3b", 33) + repeated("3c", 33), {}},
        {"a flood of groups", repeated("3b", 200'000), {}},
        {"another group's end", "3b44", {}},
        {"wire type 6", "3e00", {}},
        {"wire type 7", "3f00", {}},
        {"cut in a key", "80", {}},
        {"cut before a value", "08", {}},
        {"cut in a text", "22054142", {}},
        {"cut in a skipped value", "3d0102", {}},
        {"a length that would wrap", "2affffffffffffffffff0100", {}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const Bytes in = *fromHex(c.in);
        const auto sample = proto::decode<Sample>(in);
        EXPECT_EQ(sample ? std::optional(toHex(sample->data())) : std::nullopt, c.out);
        EXPECT_EQ(toHex(proto::decodeOrEmpty<Sample>(in).data()), c.out.value_or(""));
    }
}

TEST(Record, WhateverDecodesSurvivesEncoding) {
    // The fixed seed makes a failure repeatable.
    std::mt19937 random(1);
    int decoded = 0;
    for (int round = 0; round < 10'000; ++round) {
        Bytes in(random() % 25);
        // Bytes below 56 are whole varints, and as keys they have numbers 0 to 6, so the even
        // rounds hit known fields far more often than the odd ones.
        for (auto& byte : in) byte = random() % (round % 2 ? 256 : 56);
        const auto sample = proto::decode<Sample>(in);
        if (!sample) continue;
        ++decoded;
        // Compared with the first record and not with the input, which may hold unknown fields or
        // longer forms of the same number.
        const auto again = proto::decodeOrEmpty<Sample>(sample->data());
        ASSERT_TRUE(again == *sample && again.hash() == sample->hash()) << toHex(in);
    }
    // Without this the loop could pass by decoding next to nothing.
    EXPECT_GT(decoded, 1000);
}

TEST(Record, AnAbsentFieldKeepsItsValueToItself) {
    Sample sample;
    sample.count = 7;
    // Leaves the 7 in the slot, where value() still finds it.
    sample.count.setHas(false);
    EXPECT_EQ(sample.count, 7u);
    EXPECT_EQ(sample, Sample());
    EXPECT_EQ(sample.data(), Bytes{});
    EXPECT_EQ(sample.hash(), 0u);
    EXPECT_EQ(Sample(sample).count, 0u);

    Sample assigned;
    // Shows that assigning an absent field clears the target instead of skipping it.
    assigned.count = 1;
    assigned = sample;
    EXPECT_FALSE(assigned.count.has());
    EXPECT_EQ(assigned.count, 0u);
}

TEST(Record, AnEchoedNumberIsPresentAndAnEchoedTextIsNot) {
    const Sample request;
    Sample reply;
    reply.name = "x";
    // A number's assignment takes the value, here 0, and makes it present; a text's copies the
    // whole slot, absence included, and so removes the "x".
    reply.count = request.count;
    reply.name = request.name;
    EXPECT_EQ(toHex(reply.data()), "0800");
}

TEST(Record, MergesComparesAndHashesByField) {
    Sample sample, other;
    sample.count = 1;
    sample.level = 4;
    other.level = -1;
    sample.mergeFrom(other);
    EXPECT_EQ(sample.dictionary(), (Dictionary{{"count", 1u}, {"level", -1}}));
    // The bits of -1 are UINT64_MAX, as it is hashed in its widened form.
    EXPECT_EQ(sample.hash(), std::uint64_t{2654435761} ^ (UINT64_MAX * 2654435761));
    EXPECT_NE(sample, other);
    // Both directions, because operator== branches on the left side's presence and only one side
    // has a count.
    EXPECT_NE(other, sample);
    EXPECT_FALSE(Sample() == Twin());
}

TEST(Record, DescriptionHidesBytes) {
    Sample sample;
    sample.name = "shown";
    sample.secret = toBytes("first");
    const std::string description = sample.description();
    EXPECT_TRUE(description.starts_with("<Sample> ") && description.find("shown") != std::string::npos) << description;
    // As long as "first", so a description that tells only the length must stay the same.
    sample.secret = toBytes("other");
    EXPECT_EQ(sample.description(), description);
}

}  // namespace
