#include "platform/contacts/PhoneNumbers.h"

#include <gtest/gtest.h>

TEST(PhoneNumbers, ANumberBecomesItsInternationalDigits) {
    const struct {
        std::string_view number, country;
        std::optional<std::string> canonical;
    } cases[] = {
        {"+1 415 555 0123", "DE", "14155550123"},
        {"(415) 555-0123", "US", "14155550123"},
        {"1.415.555.0123", "us", "14155550123"},
        {"\u202A+1\u00A0415\u2011555\u20110123\u202C", "US", "14155550123"},
        {"011 44 20 7946 0000", "US", "442079460000"},
        {"020 7946 0000", "GB", "442079460000"},
        {"+49 (0)30 123456", "US", "4930123456"},
        {"0049 (0)30 123456", "NL", "4930123456"},
        {"+49 030 123456", "US", "4930123456"},
        {"+490030123456", "US", "4930123456"},
        {"+421 0905 123456", "US", "421905123456"},
        {"+92 0300 1234567", "US", "923001234567"},
        {"+48 022 123 45 67", "US", "48221234567"},
        {"+52 1 55 1234 5678", "US", "525512345678"},
        {"+52 01 55 1234 5678", "US", "525512345678"},
        {"+54 9 11 1234 5678", "US", "541112345678"},
        {"+1 0 1 415 555 0123", "US", "14155550123"},
        {"+7088888888", "US", {}},
        {"+7 812 555 01 23", "US", "78125550123"},
        {"+39 06 6982 1234", "US", "390669821234"},
        {"06 6982 1234", "IT", "390669821234"},
        {"812 555 01 23", "RU", "78125550123"},
        {"+39 (0)6 6982 1234", "US", "390669821234"},
        {"+36 (0)62 123 456", "US", "3662123456"},
        {"0049 30 123456", "ZZ", {}},
        {"030 123456", "ZZ", {}},
        {"555-0123", "US", {}},
        {"030 1234567", "US", {}},
        {"112", "DE", {}},
        {"+1 415 555 0123 45678", "US", {}},
        {"+1 415 555 0123 ext. 7", "US", {}},
        {"+1 415 555 0123;7", "US", {}},
        {"+1 415 555 0123/4", "US", {}},
        {"+1 415 555 0123 (4)", "US", {}},
        {"+49 30 12345-67 / 68", "US", {}},
        {"+49 30/12345", "US", "493012345"},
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
    for (const auto& c : cases) EXPECT_EQ(SFLocalizePhoneNumber(c.number, c.country), c.shown);
    EXPECT_TRUE(SFStringContainsOnlyPhoneNumberCharacters("+1 (415) 555-0123"));
    EXPECT_FALSE(SFStringContainsOnlyPhoneNumberCharacters("4155550123@example.com"));
}
