#pragma once

#include "platform/libraries/Library.h"
#include "platform/vcard/Cards.h"

// The default calendar: Library/Calendar/HASH.ics is an iCalendar file, named by the SHA-256 with which it came. An
// event that comes anew takes the place of the earlier one, which is left empty in its file; a file without any other
// goes.
class CalendarStore : public Library {
public:
    static constexpr std::size_t fileSizeMax = 16 << 20;

    explicit CalendarStore(Program& program = Program::current()) : Library(program, "Calendar") {}

    // Answers the external URLs of the events, "velmar-event://HASH/N" from 0 on. Data without one is refused.
    void importICS(Bytes data, Completion<std::vector<std::string>> done);

private:
    void removeReplaced(const std::vector<CalendarEvent>& events, const std::string& newFile) const;
};
