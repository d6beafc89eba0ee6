/*
 * Words the sentences, and one title, shown for links of system apps. The text keys come from
 * kind_, from a table in the method or, for the title, from a literal, and are filled with names
 * taken from the links or the transfer's metadata. Where these say too little for a precise
 * sentence, several methods fall back on a general one. The methods are const and leave the
 * transfer as it is.
 */
#include "Daemon/flicket-receive/handlers/AppLinkHandlers.h"

#include "platform/values/Text.h"
#include "vuvidir/Localized.h"
#include "vuvidir/SFLinks.h"

// The precise sentence needs a single shared item, a file name in the link and a known app name,
// whatever its case. One link to a Slidewell file gets the first key with that file name; two such
// links get the counting message.
std::string SDFlicketHandlerSharedNimbrelDocumentsLinks::suitableContentsDescription() const {
    constexpr std::pair<const SystemApp*, std::string_view> typeKeys[] = {
        {&systemApps::slidewell, "SHARED_SLIDEWELL_DOCUMENT_LINK"},
        {&systemApps::cellwick, "SHARED_CELLWICK_DOCUMENT_LINK"},
        {&systemApps::penmere, "SHARED_PENMERE_DOCUMENT_LINK"}};
    const std::string appName = SFSharedNimbrelDocumentsLinkToAppName(firstLink()).value_or("");
    const auto fileName = SFSharedNimbrelDocumentsLinkToFileName(firstLink());
    for (const auto& [app, typeKey] : typeKeys)
        if (totalSharedItemsCount() == 1 && fileName && equalIgnoringCase(appName, app->name))
            return alertMessage({typeKey, 1}, {*fileName});
    return countingAlertMessage(kind_.typeKey);
}

std::string SDFlicketHandlerLocaterrFriendsLinks::suitableContentsTitle() const {
    return SFLocalizedStringForKey("LOCATERR_FRIENDS_TITLE");
}

std::string SDFlicketHandlerWorkletLinks::suitableContentsDescription() const {
    std::string appName = SFWorkletLinkToAppName(firstLink()).value_or("");
    // A name that matches none of these apps stays as the link gives it.
    for (const SystemApp* app : {&systemApps::penmere, &systemApps::cellwick, &systemApps::slidewell})
        if (equalIgnoringCase(appName, app->name))
            appName = registry_->applicationRecord(app->bundleID)->localizedName;  // a removed one has a placeholder
    const std::size_t count = totalSharedItemsCount();
    const auto documentName = SFWorkletLinkToDocumentName(firstLink());
    if (count == 1 && documentName) return alertMessage({kind_.titledTypeKey, 1}, {appName, *documentName});
    return alertMessage({kind_.typeKey, count}, {std::to_string(count), appName});
}

std::string SDFlicketHandlerAppvaneLinks::suitableContentsDescription() const {
    const std::string title = transfer->metaData.itemsDescription();
    // An empty title is passed along as well, but then the key is the one for a link without a
    // title.
    return alertMessage({title.empty() ? kind_.typeKey : kind_.titledTypeKey, 1}, {title});
}

std::string SDFlicketHandlerPhoneLinks::suitableContentsDescription() const {
    return alertMessage({kind_.typeKey, 1}, {SFFormattedPhoneNumber(firstLink())});
}

std::string SDFlicketHandlerTrovelStoreLinks::suitableContentsDescription() const {
    constexpr std::string_view typeKeys[] = {"TROVEL_STORE_LINK",           "TROVEL_STORE_LINK_MUSIC",
                                             "TROVEL_STORE_LINK_MOVIE",     "TROVEL_STORE_LINK_TV_SHOW",
                                             "TROVEL_STORE_LINK_AUDIOBOOK", "TROVEL_STORE_LINK_RINGTONE"};
    const auto advanced = transfer->metaData.itemsDescriptionAdvanced();
    // A description that lacks the type counts as 0, the plain store link; the link itself is
    // examined only when there is no description. Kind 2 picks the movie key, while 6 or more lies
    // past the table and falls back on kind_.typeKey.
    const std::size_t kind = advanced ? advanced->get(SFFlicketActivitySubjectTrovelStoreLinkType, std::size_t{0})
                                      : static_cast<std::size_t>(SFTrovelStoreLinkType(firstLink()));
    return alertMessage({kind < std::size(typeKeys) ? typeKeys[kind] : kind_.typeKey, 1});
}

std::string SDFlicketHandlerChartletLinks::suitableContentsDescription() const {
    constexpr std::string_view typeKeys[] = {"CHARTLET_LINK_CURRENT_LOCATION", "CHARTLET_LINK_DIRECTIONS",
                                             "CHARTLET_LINK_DROPPED_PIN", "CHARTLET_LINK_POI"};
    const Dictionary advanced = transfer->metaData.itemsDescriptionAdvanced().value_or(Dictionary{});
    // The default is the table's size, 4, so a missing subtype is out of range and gives the
    // counting message. A default of 0 would claim a current location.
    const std::size_t subtype = advanced.get(SFFlicketActivitySubjectChartletLinkType, std::size(typeKeys));
    if (totalSharedItemsCount() != 1 || subtype >= std::size(typeKeys)) return countingAlertMessage(kind_.typeKey);
    const std::string place = transfer->metaData.itemsDescription();
    return alertMessage({typeKeys[subtype], 1}, {place.empty() ? SFLocalizedStringForKey("UNNAMED_PLACE") : place});
}

std::string SDFlicketHandlerLifeletLinks::suitableContentsDescription() const {
    const std::size_t count = totalSharedItemsCount();
    return alertMessage({kind_.typeKey, count},
                        {std::to_string(count), bundleProxy_ ? bundleProxy_->localizedName : ""});
}
