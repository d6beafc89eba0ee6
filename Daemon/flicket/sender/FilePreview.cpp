/*
 * Tells from a file's type whether it is a contact card or a calendar event, reads it and rewrites
 * the description and icon in the send's properties. A file of another type, or one that cannot be
 * read, leaves the properties as they were. Both previews work on the text of the file: contacts
 * get a name and a monogram, calendars an event's title and start.
 */
#include "Daemon/flicket/sender/FilePreview.h"

#include <algorithm>

#include "Daemon/status/images/ImageHelpers.h"
#include "platform/filetypes/Types.h"
#include "platform/media/Monogram.h"
#include "platform/values/Json.h"
#include "platform/values/RegularFile.h"
#include "platform/vcard/Cards.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

namespace {

constexpr std::string_view appsWithoutContactPreview[] = {"com.velmar.pocketphone", "com.velmar.PocketNamecrate"};
constexpr std::size_t previewedSizeMax = 8 << 20, iconSize = 131072;
constexpr int monogramDiameter = 70;

constexpr std::string_view mainKey = "SFFlicketActivitySubjectMain";
constexpr std::string_view eventTitleKey = "SFFlicketActivitySubjectEventTitle";
constexpr std::string_view eventStartDateKey = "SFFlicketActivitySubjectEventStartDate";
constexpr std::string_view eventIsAllDayKey = "SFFlicketActivitySubjectEventIsAllDay";
constexpr std::string_view otherContactsCountKey = "SFFlicketActivitySubjectOtherContactsCount";

// The icon goes even if no event turns out to be usable. The first event with both a title and a
// start turns the description into JSON that carries the old text under mainKey; without such an
// event the old text stays.
void previewCalendar(std::string_view text, Dictionary& properties) {
    properties.erase(kSFOperationFileIconKey);
    const auto description = properties.at(kSFOperationItemsDescriptionKey).to<std::string>();
    if (!description) return;
    for (const CalendarEvent& event : parseCalendarEvents(text)) {
        if (event.title.empty() || !event.start) continue;
        properties[kSFOperationItemsDescriptionKey] = json::write(Dictionary{{mainKey, *description},
                                                                             {eventTitleKey, event.title},
                                                                             {eventStartDateKey, event.start->text()},
                                                                             {eventIsAllDayKey, event.isAllDay}});
        return;
    }
}

void previewContacts(std::string_view text, Dictionary& properties) {
    const std::vector<ContactCard> cards = parseContactCards(text);
    // Without a card both entries are removed, rather than left as the client gave them.
    if (cards.empty()) {
        flicket_log.error("SDFlicketClient::generatePreviewForFileURL found no contact");
        properties.erase(kSFOperationItemsDescriptionKey);
        properties.erase(kSFOperationFileIconKey);
        return;
    }
    const ContactCard& first = cards.front();
    // One card gives its bare full name, several give JSON: for three cards that is the first
    // one's name and a count of 2.
    properties[kSFOperationItemsDescriptionKey] =
        cards.size() == 1
            ? first.fullName
            : json::write(Dictionary{{mainKey, first.fullName}, {otherContactsCountKey, cards.size() - 1}});
    const Monogram monogram = monogramFor({first.givenName, first.familyName, first.picture}, monogramDiameter);
    if (auto icon = createImageDataWithSize(monogram.image, iconSize))
        properties[kSFOperationFileIconKey] = std::move(*icon);
    else
        flicket_log.error("SDFlicketClient::createImageDataWithSize returned NULL");
}

}  // namespace

void generatePreviewForFileURL(const Path& file, std::string_view clientBundleID, Dictionary& properties) {
    const auto type = types::ofFile(file);
    if (!type) return flicket_log.error("SDFlicketClient::generatePreviewForFileURL copy property %@", type.error());
    // extension() keeps its dot, so "card.vcf" gives ".vcf" and then "vcf". The test comes first
    // because substr(1) throws on an empty string.
    const std::string extension = file.has_extension() ? file.extension().native().substr(1) : "";
    // For a client in the list a contact card counts as no contact, so the function returns below
    // without a change.
    const bool isContact =
        std::ranges::count(appsWithoutContactPreview, clientBundleID) == 0 && SFIsContact(*type, extension);
    if (!isContact && !SFIsCalendarEvent(*type)) return;

    const auto data = readRegularFile(file, previewedSizeMax);
    if (!data) return flicket_log.error("SDFlicketClient::generatePreviewForFileURL load data %@", data.error());
    (isContact ? previewContacts : previewCalendar)(asText(*data), properties);
}
