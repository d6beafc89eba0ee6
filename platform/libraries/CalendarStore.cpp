#include "platform/libraries/CalendarStore.h"

#include <algorithm>
#include <set>

#include "platform/crypto/Digest.h"

void CalendarStore::importICS(Bytes data, Completion<std::vector<std::string>> done) {
    auto import = [this, data = std::move(data)]() -> Result<std::vector<std::string>> {
        const std::vector<CalendarEvent> events = parseCalendarEvents(asText(data));
        if (events.empty()) return posixError(posix::badMessage, "there is no event");
        const std::string hash = toHex(sha256(data));
        TRY(storeFile(hash + ".ics", data));
        removeReplaced(events, hash + ".ics");
        std::vector<std::string> urls;
        while (urls.size() < events.size())
            urls.push_back("velmar-event://" + hash + "/" + std::to_string(urls.size()));
        return urls;
    };
    perform(std::move(import), std::move(done));
}

void CalendarStore::removeReplaced(const std::vector<CalendarEvent>& events, const std::string& newFile) const {
    std::set<std::string> identifiers;
    for (const CalendarEvent& event : events)
        if (!event.identifier.empty()) identifiers.insert(event.identifier);
    if (identifiers.empty()) return;

    const auto isReplaced = [&](const CalendarEvent& event) { return identifiers.contains(event.identifier); };
    for (const std::string& name : entryNames().valueOr({})) {
        const Bytes file = name == newFile ? Bytes() : readFile(folder / name, fileSizeMax).valueOr({});
        const std::vector<CalendarEvent> earlier = parseCalendarEvents(asText(file));
        if (!earlier.empty() && std::ranges::all_of(earlier, isReplaced)) unlink((folder / name).c_str());
    }
}
