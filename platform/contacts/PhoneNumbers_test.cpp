/*
 * Runs tables of numbers through canonicalizing and localizing, each row with the country it is
 * dialled or read in. An empty expected value means that the text is refused as a phone number.
 */
#include "platform/contacts/PhoneNumbers.h"

#include <gtest/gtest.h>

TEST(PhoneNumbers, ANumberBecomesItsInternationalDigits) {
    // Neighbouring rows differ in one rule: the 0 after +49 goes while the one after +39 stays,
    // and "ZZ" accepts a number with 00 but not a national one. The row with 45678 at its end has
    // 16 digits, one above the limit.
    const struct {
        std::string_view number, country;
        std::optional<std::string> canonical;
    } cases[] = {
        {"+1 415 555 0123", "DE", "14155550123"},
        {"(415) 555-0123", "US", "14155550123"},
        {"1.415.555.0123 ext. 7", "us", "14155550123"},
        {"\u202A+1\u00A0415\u2011555\u20110123\u202C", "US", "14155550123"},
        {"011 44 20 7946 0000", "US", "442079460000"},
        {"020 7946 0000", "GB", "442079460000"},
        {"+49 (0)30 123456", "US", "4930123456"},
        {"0049 (0)30 123456", "NL", "4930123456"},
        {"+49 030 123456", "US", "4930123456"},
        {"+39 06 6982 1234", "DE", "390669821234"},
        {"06 6982 1234", "IT", "390669821234"},
        {"812 555 01 23", "RU", "78125550123"},
        {"0049 30 123456", "ZZ", "4930123456"},
        {"030 123456", "ZZ", {}},
        {"555-0123", "US", {}},
        {"112", "DE", {}},
        {"+1 415 555 0123 45678", "US", {}},
        {"ask Ada", "US", {}},
        {"", "DE", {}},
    };
    for (const auto& c : cases) EXPECT_EQ(SDCanonicalizePhoneNumber(c.number, c.country), c.canonical) << c.number;
}

TEST(PhoneNumbers, ANumberIsShownAsItsReadersWriteIt) {
    const struct {
        std::string_view number, country, shown;
    } cases[] = {
        {"+14155550123", "US", "(415) 555-0123"},
        {"+14155550123", "DE", "+1 (415) 555-0123"},
        {"+4930123456", "DE", "030123456"},
        {"+4930123456", "US", "+49 30123456"},
        {"112", "DE", "112"},
    };
    // "112" is too short to canonicalize, so it must come back unchanged.
    for (const auto& c : cases) EXPECT_EQ(SFLocalizePhoneNumber(c.number, c.country), c.shown);
    EXPECT_TRUE(SFStringContainsOnlyPhoneNumberCharacters("+1 (415) 555-0123"));
    EXPECT_FALSE(SFStringContainsOnlyPhoneNumberCharacters("4155550123@example.com"));
}
