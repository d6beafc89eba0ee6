/*
 * Runs both parsers over small texts that pack folded and escaped values, mixed line ends and
 * case, nonsense and a card cut short into a few strings.
 */
#include "platform/vcard/Cards.h"

#include <gtest/gtest.h>

TEST(Cards, ContactsHaveTheirNamesAndPicture) {
    const auto cards = parseContactCards(
        "BEGIN:VCARD\r\nFN:Ann Lee\\, M\r\n D\r\nitem1.N:Lee;Ann;;;\r\nPHOTO;ENCODING=b:AQ\r\n ID\r\nEND:VCARD\r\n"
        "nonsense\nbegin:vcard\nN:Roe\\;x;Bo\nend:vcard\nBEGIN:VCARD\nFN:Cut short");
    ASSERT_EQ(cards.size(), 2u);
    EXPECT_EQ(cards[0].fullName, "Ann Lee, MD");
    EXPECT_EQ(cards[0].givenName + "/" + cards[0].familyName, "Ann/Lee");
    // The folded "AQ" and "ID" join to "AQID", which is base64 for 1, 2, 3.
    EXPECT_EQ(cards[0].picture, (Bytes{1, 2, 3}));
    EXPECT_EQ(cards[1].fullName, "Bo Roe;x");
}

TEST(Cards, EventsStartInTheirZone) {
    const auto eventAt = [](std::string start) {
        return parseCalendarEvents("BEGIN:VCALENDAR\nBEGIN:VEVENT\nSUMMARY:Tea\nDTSTART" + start +
                                   "\nBEGIN:VALARM\nSUMMARY:Alarm\nEND:VALARM\nEND:VEVENT\nEND:VCALENDAR\n")
            .at(0);
    };
    // Rome is one hour ahead in January and New York four behind in July, so 08:00 becomes 07:00
    // and 12:00.
    const std::pair<const char*, const char*> cases[] = {
        {":20260131T080000Z", "2026-01-31T08:00:00Z"},
        {";TZID=Europe/Rome:20260131T080000", "2026-01-31T07:00:00Z"},
        {";TZID=\"America/New_York\":20260731T080000", "2026-07-31T12:00:00Z"},
    };
    for (const auto& [start, universal] : cases) EXPECT_EQ(eventAt(start).start.value().text(), universal);
    // The alarm inside the event has a SUMMARY too, which must not replace the event's own.
    EXPECT_EQ(eventAt(":20260131T080000Z").title, "Tea");
    EXPECT_FALSE(eventAt(":20260131T080000Z").isAllDay);
    EXPECT_TRUE(eventAt(";VALUE=DATE:20260131").isAllDay);
    EXPECT_FALSE(eventAt(":soon").start);
}
