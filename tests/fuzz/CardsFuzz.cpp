// Contact and calendar cards, and addresses.
#include "platform/urls/Urls.h"
#include "platform/values/Check.h"
#include "platform/vcard/Cards.h"
#include "tests/fuzz/Readers.h"

namespace {

void readContacts(ByteView bytes) { static_cast<void>(parseContactCards(asText(bytes))); }
void readEvents(ByteView bytes) { static_cast<void>(parseCalendarEvents(asText(bytes))); }

void readAddress(ByteView bytes) {
    const std::string_view text = asText(bytes);
    for (const auto function : {schemeOfURL, hostOfURL, simplifiedDisplayString}) static_cast<void>(function(text));
    if (const std::optional<Path> path = pathOfFileURL(text); path && path->is_absolute())
        CHECK(pathOfFileURL(fileURLForPath(*path)) == path);
    // This holds for any text only if the percent sign is escaped as well: otherwise "a%20b" would
    // come back as "a b".
    CHECK(percentUnescaped(percentEscaped(text)) == text);
}

}  // namespace

std::vector<Reader> readers() {
    // In the event the line that starts with a space continues the one before, so its summary is
    // "ab".
    const char *contact = "BEGIN:VCARD\r\nVERSION:3.0\r\nFN:Zoë\r\nN:A;B;;;\r\nPHOTO;ENCODING=b:AAAA\r\nEND:VCARD\r\n",
               *event =
                   "BEGIN:VCALENDAR\r\nBEGIN:VEVENT\r\nSUMMARY:a\r\n b\r\n"
                   "DTSTART;TZID=Europe/Paris:20260131T080000\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n";
    return {{readContacts, {toBytes(contact)}},
            {readEvents, {toBytes(event)}},
            {readAddress, {toBytes("https://user@example.com:80/a%20b?c#d"), toBytes("file:///a%20b")}}};
}
