/*
 * Keeps the record of one received transfer. Results of the receiving operation are merged into
 * it, while the user's response and the actions go through setters that tell the observer.
 * Response, possible actions and selected action together decide needsAction, which is computed
 * and never stored. The received items are not encoded themselves: encode derives from them the
 * URL lists that observers get.
 */
#include "vuvidir/SFFlicketTransfer.h"

#include <algorithm>
#include <map>

#include "platform/log/Log.h"
#include "platform/urls/Urls.h"
#include "platform/values/Archive.h"
#include "platform/values/RecordFields.h"
#include "vuvidir/OperationKeys.h"

std::string_view SFFlicketTransferFailureReasonToString(SFFlicketTransferFailureReason reason) {
    switch (reason) {
        using enum SFFlicketTransferFailureReason;
        case none: return "None";
        case transferFailed: return "TransferFailed";
        case noHandler: return "NoHandler";
        case handlerFailed: return "HandlerFailed";
    }
    return "?";
}

// The announced items are counted before the first update, which already needs the count to tell
// them from received files. Later updates leave the count as it is.
SFFlicketTransfer::SFFlicketTransfer(std::string identifier, const Dictionary& initialInformation)
    : identifier(std::move(identifier)),
      announcedItemCount_(textsIn(initialInformation.at(kSFOperationItemsKey)).size()) {
    updateWithInformation(initialInformation);
}

void SFFlicketTransfer::updateWithInformation(const Dictionary& results) {
    metaData.updateWithInformation(results);
    totalBytes = results.get(kSFOperationTotalBytesKey, totalBytes);
    bytesCopied = results.get(kSFOperationBytesCopiedKey, bytesCopied);
    if (const auto* fields = results.find<Dictionary>(kSFOperationLeftOutKey))
        leftOut = SFLeftOutItems::decode(*fields);
    // An error that is absent or cannot be unarchived leaves the earlier one in place.
    error = unarchive<Error>(results.at(kSFOperationErrorKey)).value_or(error);
    if (const auto* url = results.find<std::string>(kSFOperationDestinationURLKey)) customDestinationURL = *url;
    const auto isSaved = [](const SFFlicketReceivedItem& item) { return item.isSaved; };
    // The list below is rebuilt from nothing, which would lose isSaved, isImported and changed
    // URLs. So once one item is saved, the list stays as it is.
    if (!results.find<Array>(kSFOperationItemsKey) || std::ranges::any_of(receivedItems, isSaved)) return;

    // The announced items are the sender's words. One that names a file of this device would be moved or deleted as
    // if it had been received.
    receivedItems.clear();
    std::map<std::string, std::string> typesByName;
    std::size_t position = 0;
    for (std::string& url : textsIn(results.at(kSFOperationItemsKey))) {
        // With two announced items, positions 0 and 1 are announced and position 2 is the first
        // that may be a file. The count goes up before the skip below, so skipped items keep their
        // positions.
        const bool announced = position++ < announcedItemCount_;
        if (schemeOfURL(url).empty() || (announced && isFileURL(url))) continue;
        SFFlicketReceivedItem& item = receivedItems.emplace_back(SFFlicketReceivedItem{.url = std::move(url)});
        // The URL has been moved into the item, so the path is read from there. Links get no name
        // or type.
        const auto path = announced ? std::nullopt : pathOfFileURL(item.url);
        if (!path) continue;
        // Filled at the first file only. Where two announced files share a name, the later type
        // holds for both.
        if (typesByName.empty())
            for (const Dictionary& file : metaData.rawFiles)
                typesByName[file.get(kSFOperationFileNameKey, "")] = file.get(kSFOperationFileTypeKey, "");
        item.name = path->filename();
        // A name that was not announced gets an empty type.
        item.type = typesByName[item.name];
    }
}

std::vector<std::string> SFFlicketTransfer::urlsToOpen() const {
    if (linkToItems) return {*linkToItems};
    std::vector<std::string> urls;
    for (const SFFlicketReceivedItem& item : receivedItems) urls.push_back(item.url);
    return urls;
}

bool SFFlicketTransfer::needsAction() const {
    return userResponse_ == SFFlicketUserResponse::accepted && !possibleActions_.empty() && !selectedAction_;
}

template <class T>
void SFFlicketTransfer::change(T& field, T value) {
    // Has to be taken before the assignment. For an accepted transfer, setting the first possible
    // actions turns needsAction from false to true and is told; replacing them with other actions
    // leaves it true and is not.
    const bool neededAction = needsAction();
    field = std::move(value);
    if (needsAction() != neededAction) tellObserver(ObservedKey::needsAction);
}

void SFFlicketTransfer::tellObserver(ObservedKey key) const {
    if (const auto held = observer) held(key);  // it may put another in its place
}

void SFFlicketTransfer::setUserResponse(SFFlicketUserResponse response) {
    if (response == userResponse_) return;
    // If this changes needsAction, the observer hears of that first and of userResponse second,
    // both times with the new response in place.
    change(userResponse_, response);
    tellObserver(ObservedKey::userResponse);
}

void SFFlicketTransfer::setPossibleActions(std::vector<SFFlicketAction> actions) {
    change(possibleActions_, std::move(actions));
}

void SFFlicketTransfer::setSelectedAction(std::optional<SFFlicketAction> action) {
    change(selectedAction_, std::move(action));
}

std::string SFFlicketTransfer::description() const {
    return formatText("<SFFlicketTransfer %s, state: %s, response: %d>", identifier,
                      SFFlicketTransferStateToString(transferState), userResponse_);
}

Dictionary SFFlicketTransfer::encode() const {
    Dictionary fields = recordFields::encode(*this);
    // A decoded copy has no received items, so its URL lists and allImported are passed on as they
    // came.
    if (receivedItems.empty()) return fields;
    std::vector<std::string> saved;
    bool hasFiles = false, allFilesImported = true;
    for (const SFFlicketReceivedItem& item : receivedItems) {
        if (item.isSaved) saved.push_back(item.url);
        if (!isFileURL(item.url)) continue;
        hasFiles = true;
        allFilesImported &= item.isImported;
    }
    fields["completedURLs"] = toArray(urlsToOpen());
    fields["savedURLs"] = toArray(saved);
    // Links do not count: two imported files and a link give true, links alone give false.
    fields["allImported"] = hasFiles && allFilesImported;
    return fields;
}

std::optional<SFFlicketTransfer> SFFlicketTransfer::decode(const Dictionary& fields) {
    if (fields.get("identifier", "").empty()) return {};
    return recordFields::decode<SFFlicketTransfer>(fields);
}
