/*
 * Words what a transfer offers and what became of it. outcomeLines decides between the endings:
 * saved files come first, then completed transfers without saved files, then those of which
 * nothing was kept, and last those whose handler failed. The helpers each build one part of a
 * sentence, so their blanks and full stops have to fit together.
 */
#include "tools/beam/ReceiveTexts.h"

#include <algorithm>

#include "platform/apps/SystemApps.h"
#include "platform/launch/process/DeviceFolder.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"
#include "tools/beam/Texts.h"
#include "vuvidir/Errors.h"
#include "vuvidir/OperationKeys.h"
#include "vuvidir/SFSharablePassword.h"

namespace {

using State = SFFlicketTransferState;

constexpr std::int64_t notEnoughSpaceCode = -2;
constexpr std::size_t textLengthMax = 2000;  // browsers take no more

// Senders' names come with no-break spaces, which look like blanks but are not found as such.
std::string withPlainBlanks(std::string_view text) {
    // Works on code points because the no-break space takes two bytes in UTF-8; each becomes one
    // plain blank.
    std::u32string points = toCodePoints(text);
    std::ranges::replace(points, U'\u00A0', U' ');
    return toUtf8(points);
}

// One item follows on the same line, several stand below it.
std::vector<std::string> listing(std::string lead, const std::vector<std::string>& urls) {
    const Path home = launch::homeFolder().valueOr({});
    std::vector<std::string> lines{std::move(lead)};
    for (const std::string& url : urls) {
        const auto path = pathOfFileURL(url);
        // The length limit applies to URLs that are not files; paths are shown whole.
        lines.push_back("  " + (path ? pathText(*path, home) : url.substr(0, textLengthMax)));
    }
    // The item's line starts with two blanks, and one is dropped: "Done. Received" and "  x"
    // become "Done. Received x". With no URLs the lead stands alone.
    if (urls.size() == 1) return {lines[0] + lines[1].substr(1)};
    return lines;
}

std::string filesText(const SFFlicketTransfer& transfer) {
    const std::vector<Dictionary>& files = transfer.metaData.rawFiles;
    return files.size() == 1 ? files[0].get(kSFOperationFileNameKey, "") : countText(files.size(), "file");
}

std::string itemsText(const SFFlicketTransfer& transfer) {
    const std::string files = filesText(transfer);
    return transfer.totalBytes > 0 ? files + " (" + sizeText(transfer.totalBytes) + ")" : files;
}

std::string whyNothingWasKept(const SFFlicketTransfer& transfer, bool declinedHere) {
    // Tested before the state, so that lack of space is named however the transfer ended.
    if (transfer.error.is(SFOperationErrorDomain, notEnoughSpaceCode))
        return "Too little free space for " + itemsText(transfer) + ".";
    // Neither cancelled nor failed means that it was ended from this device. `declinedHere` tells
    // this run from another one, and the state tells a refused offer ("Declined.") from a transfer
    // already past the question ("Stopped.").
    if (transfer.transferState != State::cancelled && transfer.transferState != State::failed) {
        if (!declinedHere) return "Declined by another \"beam receive\" of this device.";
        return transfer.transferState == State::waitingForAnswer ? "Declined." : "Stopped.";
    }
    // Trimmed because title or description may be empty, which would leave the joining blank at an
    // edge.
    return withPlainBlanks(trimmed(transfer.contentsTitle + " " + transfer.contentsDescription));
}

bool hasCompleted(const SFFlicketTransfer& transfer) {
    return transfer.transferState == State::completed || transfer.transferState == State::completedAndKept;
}

// Where the handler with these type bits imports files; empty for one that does not.
std::string placeOfImport(std::int64_t types) {
    constexpr std::pair<SFFlicketTransferType, std::string_view> places[] = {
        {kSFFlicketTransferTypePhotos, systemApps::framehall.name},
        {kSFFlicketTransferTypeCalendarEvents, systemApps::calendar.name},
        {kSFFlicketTransferTypePasses, systemApps::ticketra.name},
        {kSFFlicketTransferTypeRecordings, systemApps::voxnote.name},
        {kSFFlicketTransferTypeProfiles, systemApps::settings.name},
        {kSFFlicketTransferTypeAppPacks, "the installed apps"}};
    // The first matching row wins, so the order of the table decides when several bits are set:
    // photos together with passes give the place for photos.
    for (const auto& [type, place] : places)
        if (types & type) return std::string(place);
    return {};
}

std::vector<std::string> savedLines(const SFFlicketTransfer& transfer, std::int64_t typesSoFar) {
    const std::vector<std::string>& urls = transfer.savedURLs;
    const SFLeftOutItems& missing = transfer.leftOut;
    const std::string place = placeOfImport(typesSoFar), partly = missing.count > 0 ? "Only a part has come. " : "";
    // Ends the sentence in both cases: place "P" gives "P.", and with the import error "no access"
    // it gives "P: no access."
    const std::string placeAndWhy = place + (transfer.importError.empty() ? "" : ": " + transfer.importError) + ".";
    // "Done." and "Only a part has come." exclude each other. The branches for a failed import use
    // `partly` instead, and so never say "Done."
    const std::string done = partly.empty() ? "Done. " : partly;

    std::vector<std::string> lines;
    // Without a place no handler was meant to import, so saving is the whole success. Otherwise a
    // single file gets one sentence, such as "Saved as x, but it could not be added to P: no
    // access."; front() holds all of it, since listing joins a single item to its lead.
    if (place.empty())
        lines = listing(done + "Saved as", urls);
    else if (transfer.allImported)
        lines = listing(done + "Added to " + place + ", and saved as", urls);
    else if (urls.size() == 1)
        lines = {listing(partly + "Saved as", urls).front() + ", but it could not be added to " + placeAndWhy};
    else
        lines = listing(partly + "Not all could be added to " + placeAndWhy + " Saved as", urls);
    if (missing.count > 0)
        lines.push_back(countText(missing.count, "item") + (missing.count == 1 ? " was" : " were") +
                        " announced, but did not come: " + namesText(missing));
    return lines;
}

}  // namespace

std::string descriptionText(const SFFlicketTransfer& transfer) {
    return withPlainBlanks(transfer.contentsDescription.substr(0, textLengthMax));
}

std::string offerText(const SFFlicketTransfer& transfer) {
    const std::vector<Dictionary>& files = transfer.metaData.rawFiles;
    // A file without the directory key counts as no folder.
    const auto folders = std::ranges::count_if(
        files, [](const Dictionary& file) { return file.get(kSFOperationFileIsDirectoryKey, false); });
    std::vector<std::string> details;
    // The number appears only in a mixture: 2 folders among 5 items give "2 folders", 3 of 3 give
    // "folders", and 1 of 1 gives "folder".
    if (folders > 0)
        details.push_back(folders < std::ssize(files) ? countText(folders, "folder")
                          : folders > 1               ? "folders"
                                                      : "folder");
    if (transfer.metaData.announcedBytes > 0) details.push_back(sizeText(transfer.metaData.announcedBytes));

    std::string text = descriptionText(transfer);
    // Goes in before a final full stop: "Two items." has 10 characters, so the insertion at 9
    // gives "Two items (folders)." Without a full stop it goes at the end, which also holds for an
    // empty text.
    if (!details.empty()) text.insert(text.size() - text.ends_with('.'), " (" + join(details, ", ") + ")");
    return text;
}

std::string openText(const SFFlicketTransfer& transfer, const SFFlicketAction& app) {
    return "Open " + filesText(transfer) + " with " + app.localizedTitle + "?";
}

std::vector<std::string> outcomeLines(const SFFlicketTransfer& transfer, std::int64_t typesSoFar, bool declinedHere) {
    // Comes before any look at the state, so that a transfer that failed after saving still says
    // where its files are. The present handler's bits join those of the earlier ones.
    if (!transfer.savedURLs.empty()) return savedLines(transfer, typesSoFar | transfer.metaData.transferTypes);

    const std::vector<std::string>& urls = transfer.completedURLs;
    // The first URL speaks for all; the test for an empty list must stay in front of it.
    const bool arePasswords = !urls.empty() && equalIgnoringCase(schemeOfURL(urls[0]), SFEncryptedCredentialURLScheme);
    if (hasCompleted(transfer)) {
        if (arePasswords) return {"Done. Saved in the keychain for " + join(transfer.savedAccounts, " and ") + "."};
        return listing("Done. Received", urls);
    }
    // Past this point the items did arrive and only their handler failed, so the texts below say
    // "Received, but".
    if (transfer.failureReason != SFFlicketTransferFailureReason::handlerFailed)
        return {whyNothingWasKept(transfer, declinedHere) + " Nothing was kept."};
    if (!transfer.metaData.rawFiles.empty()) return {};  // the person has moved them since
    if (arePasswords) return {"Received, but not every password could be saved."};
    return listing("Received, but could not open", urls);
}
