/*
 * Stores calendar data under its SHA-256 and clears the events it supersedes out of the files that
 * came before. An import parses the data, writes the file, and then goes through the other files
 * for events with the same identifier. A replaced event leaves an empty block behind, so that the
 * number in the URL of a later event in that file still fits.
 */
#include "platform/libraries/CalendarStore.h"

#include <algorithm>
#include <set>

#include "platform/crypto/Digest.h"
#include "platform/values/Text.h"

namespace {

// The others keep their numbers.
std::string withEventsEmptied(std::string_view text, const std::function<bool(const CalendarEvent&)>& isReplaced) {
    std::string done, piece;
    for (const std::string& line : split(text, '\n')) {
        const std::string word = upperAscii(trimmed(line));
        // Text between events, such as the calendar's header, goes out unchanged here, so that the
        // piece parsed at END:VEVENT is one event alone.
        if (word == "BEGIN:VEVENT") done += std::exchange(piece, {});
        piece += line + "\n";
        if (word != "END:VEVENT") continue;
        const bool isGone = std::ranges::any_of(parseCalendarEvents(piece), isReplaced);
        done += isGone ? "BEGIN:VEVENT\r\nEND:VEVENT\r\n" : piece;
        piece.clear();
    }
    done += piece;
    done.pop_back();  // the last line had no end
    return done;
}

bool isEmpty(const CalendarEvent& event) { return event.identifier.empty() && event.title.empty() && !event.start; }

}  // namespace

void CalendarStore::importICS(Bytes data, Completion<std::vector<std::string>> done) {
    auto import = [this, data = std::move(data)]() -> Result<std::vector<std::string>> {
        const std::vector<CalendarEvent> events = parseCalendarEvents(asText(data));
        if (events.empty()) return posixError(posix::badMessage, "there is no event");
        const std::string hash = toHex(sha256(data));
        TRY(storeFile(hash + ".ics", data));
        // After the new file is stored, so that a failed write costs no earlier event.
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
        // The new file counts as empty, as does one that cannot be read, and none_of() over no
        // events skips both.
        const Bytes file = name == newFile ? Bytes() : readFile(folder / name, fileSizeMax).valueOr({});
        const std::vector<CalendarEvent> earlier = parseCalendarEvents(asText(file));
        if (std::ranges::none_of(earlier, isReplaced)) continue;
        // Blocks emptied earlier count as gone: of a file with party and dinner, the first
        // replacement rewrites it and the second deletes it.
        if (std::ranges::all_of(earlier, [&](const auto& event) { return isReplaced(event) || isEmpty(event); }))
            unlink((folder / name).c_str());
        else
            std::ignore = replaceFile(folder / name, asBytes(withEventsEmptied(asText(file), isReplaced)));
    }
}
