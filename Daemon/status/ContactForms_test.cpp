/*
 * Checks address forms, contact hashes and small packing and formatting helpers against fixed
 * expected values. Each test builds its own input and shares no state with the others.
 */
#include "Daemon/status/ContactForms.h"

#include <gtest/gtest.h>

#include "Daemon/status/Hashing.h"
#include "Daemon/status/SmallUtilities.h"

// The last two cases are near misses: a domain that merely ends like an older one, and an older
// domain without any "@". Neither may move.
TEST(ContactForms, AnAddressIsLowerCasedAndMayMoveToTheCurrentDomain) {
    const struct {
        std::string_view address, asWritten, current;
    } cases[] = {
        {"IRIS@Example.com", "iris@example.com", "iris@example.com"},
        {"ÄDA@x", "äda@x", "äda@x"},
        {"A@Mail.velmar.com", "a@mail.velmar.com", "a@nimbrel.velmar.com"},
        {"a@vantor.velmar.com", "a@vantor.velmar.com", "a@nimbrel.velmar.com"},
        {"a@email.velmar.com", "a@email.velmar.com", "a@email.velmar.com"},
        {"mail.velmar.com", "mail.velmar.com", "mail.velmar.com"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(SDNormalizeEmail(c.address, EmailForm::asWritten), c.asWritten);
        EXPECT_EQ(SDNormalizeEmail(c.address, EmailForm::currentDomain), c.current);
    }
}

TEST(Hashing, DigestsAreThoseThatPeersCompute) {
    const std::string user = "tMmiiTI7IaAcPpQPFQ65uMVCWH8av9jw4cwf/F5HVRQ=";
    // Equal addresses are not merged: each adds its digest, in order, with a comma between them.
    EXPECT_EQ(combinedHashOf({"user@example.com", "user@example.com"}), user + "," + user);
    EXPECT_EQ(toHex(SDHashFromString("abc", HashMode::legacy)), "0d3ced9bec10a777aec23ccc353a8c08a633045e");
    // A malformed part, an empty one and one too short for a digest are skipped, and the repeated
    // digest is returned once.
    EXPECT_EQ(digestsInCombinedHash("no-base64!,,QUJD, " + user + "," + user), std::vector<Bytes>{*fromBase64(user)});
}

TEST(SmallUtilities, PackLittleEndianAndRefuseAWrongLength) {
    const Bytes bytes{0x12, 0x34, 0x56, 0x78};
    // The first byte is the lowest, so 0x12, 0x34 becomes 0x3412.
    const std::vector<std::uint16_t> words{0x3412, 0x7856};
    EXPECT_EQ(*IntegerPacker::pack<std::uint16_t>(bytes), words);
    EXPECT_EQ(IntegerPacker::unpack<std::uint16_t>(words), bytes);
    EXPECT_EQ(*IntegerPacker::unpackUInt32(bytes), 0x78563412u);
    // Four bytes cannot fill a 64-bit integer, and eight are too many for a single 32-bit one.
    // Both are errors, not padded or cut.
    EXPECT_TRUE(IntegerPacker::pack<std::uint64_t>(bytes).error().is(PackError::domain, PackError::wrongPackLength));
    EXPECT_FALSE(IntegerPacker::unpackUInt32(Bytes(8)));
}

TEST(SmallUtilities, HexPairsAndFirstTimes) {
    EXPECT_EQ(colonSeparatedHexPairs("0A1bFF"), "0a:1b:ff");
    // An odd number of digits and a letter beyond F both give no text at all.
    for (const char* text : {"0A1", "0G"}) EXPECT_EQ(colonSeparatedHexPairs(text), std::nullopt);

    OnceManager once;
    for (const bool first : {true, false}) {
        EXPECT_EQ(once.firstTime(), first);
        EXPECT_EQ(once.firstTime(), first);
    }
}
