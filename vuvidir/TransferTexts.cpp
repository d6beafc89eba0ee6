/*
 * Builds an English sentence from the parts of its key instead of storing every combination. The
 * key is eaten from the front: first the sender prefix, then the kind of item with an optional
 * plural mark, until what is left must equal one of the known endings. The words for the items are
 * then set between the two halves of the sentence for that ending. The placeholders stay in the
 * result, for the caller to fill in.
 */
#include "vuvidir/TransferTexts.h"

namespace {

// What the sentence calls the items: one, and under the key with "_PLURAL" several.
struct ItemKind {
    // An empty several marks a kind that has no plural, and a plural key for it then finds no
    // text.
    std::string_view key, one, several = {};
};

// Item arguments start at %2$@ because %1$@ is the sender. Several keys are the beginning of
// others, such as "_PHOTO" of "_PHOTO_VIDEO"; the lookup copes with this by trying further kinds,
// so the order of the rows doesn't decide which one fits.
constexpr ItemKind kinds[] = {
    {"", "something"},
    {"_APP_LINK", "a link to an app"},
    {"_APP_LINK_WITH_TITLE", "a link to the app %2$@"},
    {"_APP_PACK", "an app to install", "%2$@ apps to install"},
    {"_APP_PACK_WITH_TITLE", "the app %2$@ to install"},
    {"_CALENDAR", "a calendar event", "%2$@ calendar events"},
    {"_CHARTLET_LINK", "a link to a map", "%2$@ links to maps"},
    {"_CHARTLET_LINK_CURRENT_LOCATION", "their current location"},
    {"_CHARTLET_LINK_DIRECTIONS", "directions to %2$@"},
    {"_CHARTLET_LINK_DROPPED_PIN", "a pin on a map"},
    {"_CHARTLET_LINK_POI", "the location of %2$@"},
    {"_CODEYARD", "a coding lesson", "%2$@ coding lessons"},
    {"_CONTACT", "a contact card", "%2$@ contact cards"},
    {"_CREDENTIAL", "a password", "%2$@ passwords"},
    {"_CREDENTIAL_WITH_TITLE", "a password for %2$@"},
    {"_GAZETTRA_LINK", "a link to a news story"},
    {"_GENERIC_FILE", "a file", "%2$@ files"},
    {"_GENERIC_FILE_WITH_TITLE", "%2$@"},
    {"_GENERIC_ITEM", "an item", "%2$@ items"},
    {"_GENERIC_LINK", "a link for %2$@", "%2$@ links for %3$@"},
    {"_LCF", "a link for sharing locations"},
    {"_LIFELET_ITEM", "a link for %3$@", "%2$@ links for %3$@"},
    {"_NOTE", "a note", "%2$@ notes"},
    {"_PASS", "a pass", "%2$@ passes"},
    {"_PASS_WITH_TITLE", "the pass %2$@"},
    {"_PDF", "a PDF document", "%2$@ PDF documents"},
    {"_PHONE_LINK", "the phone number %2$@"},
    {"_PHOTO", "a photo", "%2$@ photos"},
    // A number below 2 is not among the arguments.
    {"_PHOTO_VIDEO", "a photo and a video", "a photo and %2$@ videos"},
    {"_PHOTO_PLURAL_VIDEO", "%2$@ photos and a video", "%2$@ photos and %3$@ videos"},
    {"_PROFILE", "a configuration profile", "%2$@ configuration profiles"},
    {"_SHARED_CELLWICK_DOCUMENT_LINK", "a link to the shared spreadsheet %2$@"},
    {"_SHARED_NIMBREL_DOCUMENT_LINK", "a link to a shared document", "%2$@ links to shared documents"},
    {"_SHARED_PENMERE_DOCUMENT_LINK", "a link to the shared document %2$@"},
    {"_SHARED_SLIDEWELL_DOCUMENT_LINK", "a link to the shared presentation %2$@"},
    {"_SLIDEWELL_LIVE_DOCUMENT_LINK", "a link to a live presentation"},
    {"_TROVEL_STORE_LINK", "a link to the store"},
    {"_TROVEL_STORE_LINK_AUDIOBOOK", "a link to an audiobook"},
    {"_TROVEL_STORE_LINK_FOLIAN", "a link to a book"},
    {"_TROVEL_STORE_LINK_LECTORIA", "a link to a course"},
    {"_TROVEL_STORE_LINK_MOVIE", "a link to a movie"},
    {"_TROVEL_STORE_LINK_MUSIC", "a link to music"},
    {"_TROVEL_STORE_LINK_PODCAST", "a link to a podcast"},
    {"_TROVEL_STORE_LINK_RINGTONE", "a link to a ringtone"},
    {"_TROVEL_STORE_LINK_TV_SHOW", "a link to a TV show"},
    {"_VIDEO", "a video", "%2$@ videos"},
    {"_VOICEMAIL", "a voice mail", "%2$@ voice mails"},
    {"_VOICE_MEMO", "a voice recording", "%2$@ voice recordings"},
    {"_WEBSITE", "a web link", "%2$@ web links"},
    {"_WEBSITE_WITH_TITLE", "a link to %2$@"},
    {"_WORKLET_LINK", "a link to a %3$@ document", "%2$@ links to %3$@ documents"},
    {"_WORKLET_LINK_WITH_TITLE", "a link to the %2$@ document %3$@"},
};

struct Sentence {
    std::string_view ending, beforeItems, afterItems;
};

// The endings are compared whole, so "_TEXT" does not catch a key that still has "_COMPLETED_TEXT"
// left.
constexpr Sentence sentences[] = {
    {"_TEXT", "%1$@ wants to send you ", "."},
    {"_IN_PROGRESS_TEXT", "Receiving ", " from %1$@."},
    {"_COMPLETED_TEXT", "Received ", " from %1$@."},
};

// These name no items.
constexpr std::pair<std::string_view, std::string_view> badEnds[] = {
    {"_CANCELED_TEXT", "The transfer from %1$@ was cancelled."},
    {"_FAILED_TEXT", "The transfer from %1$@ failed."},
};

// Shortens the text only on a match. Callers rely on this: after a failed try they go on with the
// same, untouched text.
bool skip(std::string_view& text, std::string_view prefix) {
    if (!text.starts_with(prefix)) return false;
    text.remove_prefix(prefix.size());
    return true;
}

}  // namespace

std::optional<std::string> transferTextForKey(std::string_view key) {
    // At most one of the two prefixes is removed, as the second is tried only when the first did
    // not match.
    if (!skip(key, "TRANSFER_FROM_DEVICE") && !skip(key, "TRANSFER_FROM_PERSON")) return {};
    // Compared before any kind is removed, so these endings count only directly after the sender
    // prefix; a key with "_PHOTO_FAILED_TEXT" there gets no text.
    for (const auto& [ending, text] : badEnds)
        if (key == ending) return std::string(text);

    // The empty key of the first kind always matches and serves keys that name no item. A kind
    // whose remainder is no known ending doesn't end the search: "_PHOTO_VIDEO_TEXT" leaves
    // "_VIDEO_TEXT" after "_PHOTO", and is found later under "_PHOTO_VIDEO".
    for (const ItemKind& kind : kinds) {
        // Each kind needs a fresh copy, since a failed try may already have removed part of it.
        std::string_view ending = key;
        if (!skip(ending, kind.key)) continue;
        // The mark is removed only if the kind has a plural. "_PHOTO_PLURAL_IN_PROGRESS_TEXT" thus
        // gives "Receiving %2$@ photos from %1$@."
        const std::string_view items = !kind.several.empty() && skip(ending, "_PLURAL") ? kind.several : kind.one;
        for (const Sentence& sentence : sentences)
            if (ending == sentence.ending)
                return std::string(sentence.beforeItems).append(items).append(sentence.afterItems);
    }
    return {};
}
