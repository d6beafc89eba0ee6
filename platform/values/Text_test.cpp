/*
 * Tests the text conversions and the cutting of titles, and the strict reading of Base64 and
 * UUIDs, with malformed input beside good input.
 */
#include "platform/values/Text.h"

#include <gtest/gtest.h>

#include "platform/values/Bytes.h"
#include "platform/values/Uuid.h"

namespace {

TEST(Text, KnowsUtf8) {
    EXPECT_EQ(toUtf16("aé😀"), u"aé😀");
    EXPECT_EQ(toUtf8(u"aé😀"), "aé😀");
    // In turn: a continuation byte alone, a slash in two bytes, a character cut short, a
    // surrogate, and a point above U+10FFFF.
    for (const char* broken : {"\x80", "\xC0\xAF", "\xE2\x82", "\xED\xA0\x80", "\xF4\x90\x80\x80"})
        EXPECT_FALSE(isUtf8(broken));
    // C2 9B is a valid control character and becomes a blank; the 9B after it stands alone and
    // becomes U+FFFD.
    EXPECT_EQ(withoutControlCharacters("a\x1b[0m\xC2\x9B\x9B"), "a [0m �");
}

TEST(Text, AStrangersTitleIsCutAtFortyLettersAndNeverBroken) {
    // Letters of one, two and four bytes; 41 of the last kind fill the byte limit exactly.
    for (const char32_t letter : {U'x', U'ä', U'😀'}) {
        const std::u32string forty(40, letter);
        EXPECT_EQ(shownTitle(toUtf8(forty)), toUtf8(forty));
        EXPECT_EQ(shownTitle(toUtf8(forty + U"y")), toUtf8(forty) + "...");
        EXPECT_EQ(shownTitle(toUtf8(std::u32string(300'000, letter))), toUtf8(forty) + "...");
    }
    EXPECT_EQ(shownTitle("a\nb"), "a b");
}

TEST(Text, Base64IsStrict) {
    for (const auto& [plain, coded] : {std::pair{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo\xFF", "Zm9v/w=="}}) {
        EXPECT_EQ(toBase64(asBytes(plain)), coded);
        EXPECT_EQ(fromBase64(coded), toBytes(plain));
    }
    for (const char* broken : {"Zg", " Zg=", "Z===", "Zg==Zg=="}) EXPECT_FALSE(fromBase64(broken)) << broken;
}

TEST(Text, UuidsNeedTheirDashesInPlace) {
    EXPECT_EQ(Uuid::parse("00112233-4455-6677-8899-aabbccddeeff")->text(), "00112233-4455-6677-8899-AABBCCDDEEFF");
    // The digits are all there, but the first dash comes one place early.
    EXPECT_FALSE(Uuid::parse("0011223-34455-6677-8899-aabbccddeeff"));
}

}  // namespace
