/*
 * Turns the text of vCard and iCalendar files into contact cards and calendar events. Both parsers
 * take the same path: the text is unfolded into whole lines, each line is split into a property,
 * and componentsNamed gathers the properties of each finished VCARD or VEVENT. The parsers then
 * pick the names they know and decode the values with the helpers below. A line that is no
 * property is skipped, and the rest is still read.
 */
#include "platform/vcard/Cards.h"

#include <algorithm>

#include "platform/values/Text.h"
#include "platform/vcard/TimeZones.h"

namespace {

// "DTSTART;TZID=Europe/Rome:20260131T080000"
struct Property {
    std::string name;  // in upper case, without its group
    std::vector<std::string> parameters;
    std::string value;

    std::string parameter(std::string_view wanted) const {
        for (const std::string& each : parameters) {
            const std::size_t sign = each.find('=');
            if (sign != each.npos && equalIgnoringCase(each.substr(0, sign), wanted)) return each.substr(sign + 1);
        }
        return {};
    }
};

// A line that starts with a space or tab continues the one before and loses just that first
// character, so "PHOTO:AQ" and " ID" become "PHOTO:AQID". parseLine must come after this, as it
// would see the second half as a line of its own.
std::vector<std::string> unfoldedLines(std::string_view text) {
    constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
    // With the mark left in, the first line's name would not equal "BEGIN" and its component would
    // be lost.
    if (text.starts_with(byteOrderMark)) text.remove_prefix(byteOrderMark.size());
    std::vector<std::string> lines;
    for (std::string& line : split(text, '\n')) {
        if (line.ends_with('\r')) line.pop_back();
        if (!lines.empty() && (line.starts_with(' ') || line.starts_with('\t')))
            lines.back() += line.substr(1);
        else
            lines.push_back(std::move(line));
    }
    return lines;
}

// Splits at semicolons up to the first colon, but not inside quotes, so a quoted parameter may
// hold either sign. The quotes are dropped. A line without such a colon gives nothing.
std::optional<Property> parseLine(std::string_view line) {
    std::vector<std::string> words(1);
    bool quoted = false;
    for (std::size_t at = 0; at < line.size(); ++at) {
        if (line[at] == '"') {
            quoted = !quoted;
        } else if (line[at] == ';' && !quoted) {
            words.emplace_back();
        } else if (line[at] == ':' && !quoted) {
            // Without a dot rfind gives npos, and npos + 1 is 0, so the whole name stays;
            // "item1.N" becomes "N".
            const std::string name = upperAscii(words.front().substr(words.front().rfind('.') + 1));
            return Property{name, {words.begin() + 1, words.end()}, std::string(line.substr(at + 1))};
        } else {
            words.back() += line[at];
        }
    }
    return {};
}

// The own properties of each whole component of that name, without those of the components inside it.
std::vector<std::vector<Property>> componentsNamed(std::string_view name, std::string_view text) {
    std::vector<std::vector<Property>> components;
    std::vector<Property> open;
    int depth = 0;
    for (const std::string& line : unfoldedLines(text)) {
        auto property = parseLine(line);
        if (!property) continue;
        if (property->name == "BEGIN") {
            // Outside a component only the wanted name opens one, so a VCALENDAR around a VEVENT
            // does not count. Inside, any BEGIN goes a level deeper, and only properties at depth
            // 1 are kept.
            if (depth > 0 || equalIgnoringCase(trimmed(property->value), name)) ++depth;
        } else if (property->name == "END") {
            // The name after END is not compared. A component still open when the text ends is
            // never added.
            if (depth > 0 && --depth == 0) components.push_back(std::exchange(open, {}));
        } else if (depth == 1) {
            open.push_back(std::move(*property));
        }
    }
    return components;
}

// The pieces between the semicolons that are not escaped, as UTF-8.
std::vector<std::string> fieldsOf(std::string_view raw) {
    const std::string value = toUtf8(toCodePoints(raw));
    // One field is there from the start, so names[0] in parseContactCards exists even for an empty
    // value.
    std::vector<std::string> fields(1);
    for (std::size_t at = 0; at < value.size(); ++at) {
        if (value[at] == ';') {
            fields.emplace_back();
        } else if (value[at] == '\\' && at + 1 < value.size()) {
            // The backslash is dropped and the next character taken as text, so "Roe\;x;Bo" gives
            // "Roe;x" and "Bo". A backslash at the very end stays.
            const char escaped = value[++at];
            fields.back() += escaped == 'n' || escaped == 'N' ? '\n' : escaped;
        } else {
            fields.back() += value[at];
        }
    }
    return fields;
}

std::string textOf(const Property& property) { return join(fieldsOf(property.value), ";"); }

// Bare base64, or a "data:" URL with it.
Bytes pictureOf(const Property& photo) {
    std::string encoded = photo.value.substr(photo.value.rfind(',') + 1);
    std::erase(encoded, ' ');
    return fromBase64(encoded).value_or(Bytes());
}

// "20260131", "20260131T080000" or "20260131T080000Z"
void readStart(const Property& property, CalendarEvent& event) {
    std::string digits(trimmed(property.value));
    event.isAllDay = digits.find('T') == digits.npos;
    if (event.isAllDay) digits += "T000000";
    // The cuts below need 15 characters, since substr throws when it starts past the end; "soon"
    // with its "T000000" has 11 and leaves start empty.
    if (digits.size() < std::size("YYYYMMDDThhmmss") - 1) return;
    const auto asIfUniversal = Date::parse(digits.substr(0, 4) + "-" + digits.substr(4, 2) + "-" + digits.substr(6, 5) +
                                           ":" + digits.substr(11, 2) + ":" + digits.substr(13, 2) + "Z");
    if (!asIfUniversal) return;
    event.start = digits.ends_with('Z') ? *asIfUniversal : dateInZone(*asIfUniversal, property.parameter("TZID"));
}

}  // namespace

std::vector<ContactCard> parseContactCards(std::string_view text) {
    std::vector<ContactCard> cards;
    for (const auto& properties : componentsNamed("VCARD", text)) {
        ContactCard& card = cards.emplace_back();
        for (const Property& property : properties) {
            if (property.name == "FN") card.fullName = textOf(property);
            if (property.name == "PHOTO") card.picture = pictureOf(property);
            if (property.name != "N") continue;
            const auto names = fieldsOf(property.value);
            card.familyName = names[0];
            card.givenName = names.size() > 1 ? names[1] : "";
        }
        if (card.fullName.empty()) card.fullName = trimmed(card.givenName + " " + card.familyName);
    }
    return cards;
}

std::vector<CalendarEvent> parseCalendarEvents(std::string_view text) {
    std::vector<CalendarEvent> events;
    for (const auto& properties : componentsNamed("VEVENT", text)) {
        CalendarEvent& event = events.emplace_back();
        std::string day;
        for (const Property& property : properties) {
            if (property.name == "UID") event.identifier = trimmed(property.value);
            if (property.name == "RECURRENCE-ID") day = trimmed(property.value);
            if (property.name == "SUMMARY") event.title = textOf(property);
            if (property.name == "DTSTART") readStart(property, event);
        }
        // Added after the loop, because UID and RECURRENCE-ID may come in either order.
        if (!event.identifier.empty() && !day.empty()) event.identifier += " " + day;
    }
    return events;
}
