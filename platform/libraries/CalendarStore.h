#pragma once

#include "platform/libraries/Library.h"

// The default calendar: Library/Calendar/HASH.ics is an iCalendar file as it came, named by its SHA-256.
class CalendarStore : public Library {
public:
    static constexpr std::size_t fileSizeMax = 16 << 20;

    explicit CalendarStore(Program& program = Program::current()) : Library(program, "Calendar") {}

    // Answers the external URLs of the events, "velmar-event://HASH/N" from 0 on. Data without one is refused.
    void importICS(Bytes data, Completion<std::vector<std::string>> done);
};
