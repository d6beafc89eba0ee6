#pragma once

#include "platform/values/Value.h"

// Reads from vCard and iCalendar files as much as it takes to say what is in them. Safe for a stranger's text; what
// makes no sense is passed over.

struct ContactCard {
    std::string fullName, givenName, familyName;
    Bytes picture;  // encoded; empty when the card holds none
};
std::vector<ContactCard> parseContactCards(std::string_view text);

struct CalendarEvent {
    std::string identifier;  // its UID, and of one day of a series also which; empty when it has none
    std::string title;
    std::optional<Date> start;  // a time without a known zone, and a day, are taken as local
    bool isAllDay = false;
};
std::vector<CalendarEvent> parseCalendarEvents(std::string_view text);
