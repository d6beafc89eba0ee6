#pragma once

#include "Daemon/flicket-receive/handlers/ImportHandler.h"

// Adds iCalendar files to the calendar, and shows the first event.
class SDFlicketHandlerCalendarEvents : public ImportHandler {
public:
    explicit SDFlicketHandlerCalendarEvents(TransferRef transfer)
        : ImportHandler(std::move(transfer), systemApps::calendar) {}

    std::string_view className() const override { return "SDFlicketHandlerCalendarEvents"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override {
        return ImportHandler::transferTypes() | kSFFlicketTransferTypeCalendarEvents;
    }
    std::string suitableContentsDescription() const override { return countingAlertMessage("CALENDAR"); }
    void triggerImport() override;

private:
    void importFile(const std::string& url, const Succeeded& done);

    std::optional<std::string> link_;
};
