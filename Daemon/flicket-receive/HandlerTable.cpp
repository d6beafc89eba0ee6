/*
 * Describes each kind of handler in a row: its texts and type bits, a test on the announced items,
 * and a maker. The tests read the kinds and groups that AnnouncedItems has already counted, so the
 * rows can be tried in turn without making a handler. The order of the rows is part of the tests'
 * meaning, for many of them overlap and some leave to an earlier row what they would take
 * themselves. Several rows share a class, which then learns from the kind it is given which row it
 * serves.
 */
#include "Daemon/flicket-receive/HandlerTable.h"

#include "Daemon/flicket-receive/handlers/AppLinkHandlers.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerAppPack.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerCalendarEvents.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerCredentialLinks.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerGenericFiles.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerPhotos.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerProfiles.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerUnsupportedType.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerVoxnote.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerWalletItems.h"
#include "platform/apps/ShippedApps.h"
#include "platform/filetypes/Types.h"
#include "platform/values/Text.h"
#include "vuvidir/SFLinks.h"
#include "vuvidir/SFSharablePassword.h"

namespace {

using Items = AnnouncedItems;
using Link = AnnouncedItems::LinkKind;

// The row's kind is handed to the constructor, so one class can serve several rows. For mixed
// types the class is SDFlicketHandler itself.
template <class Handler>
std::shared_ptr<SDFlicketHandler> make(SDFlicketHandler::TransferRef transfer, const HandlerKind& kind) {
    return std::make_shared<Handler>(std::move(transfer), kind);
}

// Files

template <bool (*test)(std::string_view type)>
bool ofType(const Items& items) {
    // The type is the sender's word and may be empty. One file that fails, or a single link in the
    // transfer, refuses the whole.
    return items.everyType(test);
}

template <bool (*test)(std::string_view extension)>
bool withExtension(const Items& items) {
    // The extension has been lower-cased and is empty unless a type declares it, so the test need
    // not care about "PROFILE" against "profile" but must expect an empty text.
    return items.everyExtension(test);
}

// Joined in one function because each kind is tested alone: a transfer of pictures and videos
// together passes, where a test for pictures or else a test for videos would refuse it.
bool isImageOrVideo(std::string_view type) { return SFIsImage(type) || SFIsVideo(type); }

// Asks about type and extension together, unlike the rows that go by one of them.
bool areContacts(const Items& items) { return items.everyFile(SFIsContact); }

// Without a record of the app in the registry the recordings are refused here and left to later
// rows, such as that for generic files.
bool areRecordings(const Items& items) {
    return items.everyType(SFIsVoiceMemo) && items.registry->bundleRecord(systemApps::voxnote.bundleID);
}

// Told from other recordings by the sending app alone. Recordings from a sender that is neither
// this one nor the recorder itself match neither row.
bool areVoiceMails(const Items& items) {
    return items.senderBundleID == "com.velmar.pocketphone" && areRecordings(items);
}

bool areVoxnotes(const Items& items) {
    return items.senderBundleID == systemApps::voxnote.bundleID && areRecordings(items);
}

// The items are tested first, so the registry and the pass library are asked only about real
// passes. If the app has no record or passes cannot be added, a later row may still take them as
// files.
bool arePasses(const Items& items) {
    return items.everyFile(SFIsPass) && items.registry->bundleRecord(systemApps::ticketra.bundleID) &&
           PassLibrary::canAddPasses();
}

// For a mixture, such as one PDF and one ePub, which makes two groups. Files of a single type have
// one group and go to the rows for PDFs or generic files; several groups that are all ePub are
// refused too.
bool areReadable(const Items& items) {
    const auto isReadable = [](std::string_view type) { return SFIsPDF(type) || SFIsePub(type); };
    return items.groups.size() > 1 && items.everyType(isReadable) && !items.everyType(SFIsePub);
}

// One group can still hold several kinds, for instance "jpg" and "jpeg" under one type. So the
// apps are those that open each of these kinds, and at least one must be left.
bool areOfOneType(const Items& items) {
    return items.isJustFiles() && items.groups.size() == 1 && !items.applicationsForEveryFile().empty();
}

// Narrower than the test for generic files, which such a transfer would pass as well; its row must
// therefore come first.
bool arePDFs(const Items& items) { return items.everyType(SFIsPDF) && areOfOneType(items); }

// Links

template <const SystemApp&... apps>
bool forApp(const Items& items) {
    // Each link may belong to a different app of the list: with two apps given, one link for
    // either passes. A link that no app opens fails before its bundle identifier is read.
    return items.everyLink(
        [](const Link& link) { return link.app && ((link.app->bundleIdentifier == apps.bundleID) || ...); });
}

// The sending app is checked before the links, and a link's scheme is compared without regard to
// case. The scheme is that of the link as sent, not of its override.
bool areCredentials(const Items& items) {
    return SFAppMayShareCredentials(items.senderBundleID) && items.everyLink([](const Link& link) {
        return equalIgnoringCase(link.scheme, SFEncryptedCredentialURLScheme);
    });
}

bool areForLocaterr(const Items& items) {
    return items.everyLink([](const Link& link) { return SFIsLocaterrFriendsLink(link.scheme); });
}

// Goes by the scheme as sent, whichever app would open the link. Rows for particular apps must
// come earlier, or their web links would end in the browser.
bool areForTheWeb(const Items& items) {
    return items.everyLink([](const Link& link) { return link.scheme == "http" || link.scheme == "https"; });
}

// For a web link the taking app is one that claims it from the browser. So an https page that
// nobody claims fails here and reaches the row for web links, while a claimed one stops at the row
// for generic links.
bool areTakenByApps(const Items& items) {
    return items.everyLink([](const Link& link) { return link.takingApp != nullptr; });
}

// The pointer to the member serves as the test: std::function reads that field of each link.
bool areDocuments(const Items& items) { return items.everyLink(&Link::isDocument); }
// Overlaps with the test for the web below: an https document that an app claims passes both. The
// row with this test comes first, so the app wins over the browser.
bool areDocumentsForApps(const Items& items) { return areDocuments(items) && areTakenByApps(items); }
bool areDocumentsForTheWeb(const Items& items) { return areDocuments(items) && areForTheWeb(items); }

bool areLivePresentations(const Items& items) { return items.everyLink(&Link::isLivePresentation); }

// Asks for a record of the app, not whether the links would open in it. Without one, web links go
// to the next row, which names the browser; links of another scheme can still reach the row for
// generic links.
bool areLivePresentationsForTheirApp(const Items& items) {
    return areLivePresentations(items) && items.registry->bundleRecord(systemApps::slidewell.bundleID);
}

bool areLivePresentationsForTheWeb(const Items& items) { return areLivePresentations(items) && areForTheWeb(items); }

// Three separate questions, because all links must be for the same app. One link for each of two
// of these apps is refused here, whereas a single forApp with all three would take them.
bool areForOneLifelet(const Items& items) {
    return forApp<systemApps::snapmere>(items) || forApp<systemApps::reelwright>(items) ||
           forApp<systemApps::jamshed>(items);
}

// Either

bool areNeverTaken(const Items&) { return false; }

// Holds for files and for links, and asks for no app. As the last row's test it catches what the
// others leave, say three files of one type that no app opens. Files and links together make at
// least two groups and fail.
bool areOfOneGroup(const Items& items) { return items.groups.size() == 1; }

}  // namespace

// Names are not unique: live presentations and worklet links have two rows each, one for an app
// and one for the browser, so a search by name finds the first of them. What a row leaves out at
// the end of its kind keeps the default of HandlerKind. When adding a row, look at the ones below
// it whose test would pass too, and at the ones above that might take its items first.
std::vector<HandlerRow> handlerTable() {
    using namespace systemApps;
    // Combined with a row's own bit, these make the particular kind count as generic files or
    // links as well. Calendar events, photos, profiles, recordings, passes, app packs and
    // credential links carry no generic bit.
    constexpr std::int64_t files = kSFFlicketTransferTypeGenericFiles, links = kSFFlicketTransferTypeGenericLinks;
    // Name, type bits, keys of the sentences, app and button; what it takes; its class.
    return {
        {{"SDFlicketHandlerCalendarEvents", kSFFlicketTransferTypeCalendarEvents, "CALENDAR", "", calendar.bundleID},
         ofType<SFIsCalendarEvent>,
         make<SDFlicketHandlerCalendarEvents>},
        {{"SDFlicketHandlerContacts", files | kSFFlicketTransferTypeContacts, "CONTACT", "", rostrel.bundleID},
         areContacts,
         make<SDFlicketHandlerGenericFiles>},
        {{"SDFlicketHandlerJotterly", files | kSFFlicketTransferTypeNotes, "NOTE", "", jotterly.bundleID},
         withExtension<SFIsNote>,
         make<SDFlicketHandlerGenericFiles>},
        {{"SDFlicketHandlerPhotos", kSFFlicketTransferTypePhotos, "", "", framehall.bundleID},
         ofType<isImageOrVideo>,
         make<SDFlicketHandlerPhotos>},
        {{"SDFlicketHandlerProfiles", kSFFlicketTransferTypeProfiles, "PROFILE", "", settings.bundleID},
         withExtension<SFIsProfile>,
         make<SDFlicketHandlerProfiles>},
        {{"SDFlicketHandlerVoiceMails", kSFFlicketTransferTypeVoiceMails | kSFFlicketTransferTypeRecordings,
          "VOICEMAIL", "", voxnote.bundleID},
         areVoiceMails,
         make<SDFlicketHandlerVoxnote>},
        {{"SDFlicketHandlerVoxnote", kSFFlicketTransferTypeRecordings, "VOICE_MEMO", "", voxnote.bundleID},
         areVoxnotes,
         make<SDFlicketHandlerVoxnote>},
        {{"SDFlicketHandlerWalletItems", kSFFlicketTransferTypePasses, "PASS", "PASS_WITH_TITLE", ticketra.bundleID},
         arePasses,
         make<SDFlicketHandlerWalletItems>},
        {{"SDFlicketHandlerPDFs", files | kSFFlicketTransferTypePDFs, "PDF", "GENERIC_FILE_WITH_TITLE"},
         arePDFs,
         make<SDFlicketHandlerGenericFiles>},
        {{"SDFlicketHandlerFolianItems", files | kSFFlicketTransferTypeFolianItems, "GENERIC_FILE",
          "GENERIC_FILE_WITH_TITLE", folian.bundleID},
         areReadable,
         make<SDFlicketHandlerGenericFiles>},
        {{"SDFlicketHandlerAppPack", kSFFlicketTransferTypeAppPacks, "APP_PACK", "APP_PACK_WITH_TITLE", "",
          "INSTALL_BUTTON_TITLE"},
         SDFlicketHandlerAppPack::canHandleTransfer,
         make<SDFlicketHandlerAppPack>},
        {{"SDFlicketHandlerCodeyardItems", files | kSFFlicketTransferTypeCodeyardItems, "CODEYARD"},
         withExtension<SFIsCodeyardItem>,
         make<SDFlicketHandlerCodeyardItems>},
        {{"SDFlicketHandlerGenericFiles", files, "GENERIC_FILE", "GENERIC_FILE_WITH_TITLE"},
         areOfOneType,
         make<SDFlicketHandlerGenericFiles>},
        {{"SDFlicketHandlerCredentialLinks", kSFFlicketTransferTypeCredentialLinks, "CREDENTIAL",
          "CREDENTIAL_WITH_TITLE"},
         areCredentials,
         make<SDFlicketHandlerCredentialLinks>},
        {{"SDFlicketHandlerSharedNimbrelDocumentsLinks", links | kSFFlicketTransferTypeSharedDocumentsLinks,
          "SHARED_NIMBREL_DOCUMENT_LINK", "", pondlark.bundleID},
         forApp<pondlark>,
         make<SDFlicketHandlerSharedNimbrelDocumentsLinks>},
        {{"SDFlicketHandlerSlidewellLiveLinks", links | kSFFlicketTransferTypeSlidewellLiveLinks,
          "SLIDEWELL_LIVE_DOCUMENT_LINK", "", slidewell.bundleID},
         areLivePresentationsForTheirApp,
         make<AppLinkHandler>},
        {{"SDFlicketHandlerSlidewellLiveLinks", links | kSFFlicketTransferTypeSlidewellLiveLinks,
          "SLIDEWELL_LIVE_DOCUMENT_LINK", "", kBrowserAppBundleID},
         areLivePresentationsForTheWeb,
         make<AppLinkHandler>},
        {{"SDFlicketHandlerLocaterrFriendsLinks", links | kSFFlicketTransferTypeLocaterrFriendsLinks, "LCF", "",
          locaterr.bundleID},
         areForLocaterr,
         make<SDFlicketHandlerLocaterrFriendsLinks>},
        {{"SDFlicketHandlerWorkletLinks", links | kSFFlicketTransferTypeWorkletLinks, "WORKLET_LINK",
          "WORKLET_LINK_WITH_TITLE"},
         areDocumentsForApps,
         make<SDFlicketHandlerWorkletLinks>},
        {{"SDFlicketHandlerWorkletLinks", links | kSFFlicketTransferTypeWorkletLinks, "WORKLET_LINK",
          "WORKLET_LINK_WITH_TITLE", kBrowserAppBundleID},
         areDocumentsForTheWeb,
         make<SDFlicketHandlerWorkletLinks>},
        {{"SDFlicketHandlerAppvaneLinks", links | kSFFlicketTransferTypeAppvaneLinks, "APP_LINK", "APP_LINK_WITH_TITLE",
          appvane.bundleID, "VIEW_BUTTON_TITLE"},
         forApp<appvane, tvAppvane>,
         make<SDFlicketHandlerAppvaneLinks>},
        {{"SDFlicketHandlerPhoneLinks", links | kSFFlicketTransferTypePhoneLinks, "PHONE_LINK", "", ringwell.bundleID,
          "CALL_BUTTON_TITLE"},
         forApp<ringwell>,
         make<SDFlicketHandlerPhoneLinks>},
        {{"SDFlicketHandlerFolianLinks", links | kSFFlicketTransferTypeFolianLinks, "TROVEL_STORE_LINK_FOLIAN", "",
          folian.bundleID, "VIEW_BUTTON_TITLE"},
         forApp<folian>,
         make<AppLinkHandler>},
        {{"SDFlicketHandlerCasterlyLinks", links | kSFFlicketTransferTypeCasterlyLinks, "TROVEL_STORE_LINK_PODCAST", "",
          casterly.bundleID},
         forApp<casterly>,
         make<AppLinkHandler>},
        {{"SDFlicketHandlerLectoriaLinks", links | kSFFlicketTransferTypeLectoriaLinks, "TROVEL_STORE_LINK_LECTORIA",
          "", lectoria.bundleID},
         forApp<lectoria>,
         make<AppLinkHandler>},
        {{"SDFlicketHandlerTrovelStoreLinks", links | kSFFlicketTransferTypeTrovelStoreLinks, "TROVEL_STORE_LINK", "",
          wrenmart.bundleID, "VIEW_BUTTON_TITLE"},
         forApp<wrenmart, songloft>,
         make<SDFlicketHandlerTrovelStoreLinks>},
        {{"SDFlicketHandlerLifeletLinks", links | kSFFlicketTransferTypeLifeletLinks, "LIFELET_ITEM"},
         areForOneLifelet,
         make<SDFlicketHandlerLifeletLinks>},
        {{"SDFlicketHandlerChartletLinks", links | kSFFlicketTransferTypeChartletLinks, "CHARTLET_LINK", "",
          chartlet.bundleID},
         forApp<chartlet>,
         make<SDFlicketHandlerChartletLinks>},
        {{"SDFlicketHandlerGazettraLinks", links | kSFFlicketTransferTypeGazettraLinks, "GAZETTRA_LINK", "",
          gazettra.bundleID},
         forApp<gazettra>,
         make<AppLinkHandler>},
        {{"SDFlicketHandlerGenericLinks", links, "GENERIC_LINK"}, areTakenByApps, make<SDFlicketHandlerGenericLinks>},
        {{"SDFlicketHandlerWebLinks", links | kSFFlicketTransferTypeWebLinks, "WEBSITE", "WEBSITE_WITH_TITLE",
          kBrowserAppBundleID},
         areForTheWeb,
         make<SDFlicketHandlerWebLinks>},
        {{"SDFlicketHandlerMixedTypes", files | links}, areNeverTaken, make<SDFlicketHandler>},
        {{"SDFlicketHandlerUnsupportedType"}, areOfOneGroup, make<SDFlicketHandlerUnsupportedType>},
    };
}
