#include "Daemon/flicket-receive/handlers/SDFlicketHandlerCalendarEvents.h"

#include "platform/libraries/CalendarStore.h"
#include "vuvidir/Logs.h"

void SDFlicketHandlerCalendarEvents::triggerImport() {
    forEachItem(std::bind_front(&SDFlicketHandlerCalendarEvents::importFile, this),
                [this](bool allImported) { showAndComplete(allImported ? link_ : std::nullopt, allImported); });
}

void SDFlicketHandlerCalendarEvents::importFile(const std::string& url, const Succeeded& done) {
    const auto imported = onMainQueue([=, this](const Result<std::vector<std::string>>& events) {
        if (!events) {
            flicket_log.error("Calendar Events data was not imported from %@: %@", url, events.error());
            noteWhyNotImported(events.error());
            return done(false);
        }
        flicket_log.notice("Calendar Events data was imported from %@", url);
        if (!link_) link_ = events->front();
        done(true);
    });
    readItem(url, CalendarStore::fileSizeMax, [=, this](const Result<Bytes>& data) {
        if (data) return Program::current().shared<CalendarStore>()->importICS(*data, imported);
        flicket_log.error("processCalendarEvents failed to load data for file: %@", url);
        noteWhyNotImported(data.error());
        done(false);
    });
}
