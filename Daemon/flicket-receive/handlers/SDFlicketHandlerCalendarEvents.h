#pragma once

#include "Daemon/flicket-receive/handlers/ImportHandler.h"

// Adds iCalendar files to the calendar, and shows the first event.
class SDFlicketHandlerCalendarEvents : public ImportHandler {
public:
    using ImportHandler::ImportHandler;

protected:
    void triggerImport() override;

private:
    void importFile(const std::string& url, const Succeeded& done);

    std::optional<std::string> link_;
};
