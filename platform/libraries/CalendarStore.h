#pragma once

#include "platform/libraries/Library.h"
#include "platform/vcard/Cards.h"

// The default calendar: Library/Calendar/HASH.ics is an iCalendar file as it came, named by its SHA-256. One that
// brings all events of an earlier file anew takes its place.
class CalendarStore : public Library {
public:
    static constexpr std::size_t fileSizeMax = 16 << 20;

    explicit CalendarStore(Program& program = Program::current()) : Library(program, "Calendar") {}

    // Answers the external URLs of the events, "velmar-event://HASH/N" from 0 on. Data without one is refused.
    void importICS(Bytes data, Completion<std::vector<std::string>> done);

private:
    void removeReplaced(const std::vector<CalendarEvent>& events, const std::string& newFile) const;
};
