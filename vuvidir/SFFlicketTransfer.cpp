#include "vuvidir/SFFlicketTransfer.h"

#include "platform/log/Log.h"
#include "platform/urls/Urls.h"
#include "platform/values/Archive.h"
#include "vuvidir/OperationKeys.h"

namespace {

Value archiveIfAny(const std::optional<SFFlicketAction>& action) { return action ? archive(*action) : Value(); }

}  // namespace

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

SFFlicketTransfer::SFFlicketTransfer(std::string identifier, const Dictionary& initialInformation)
    : identifier(std::move(identifier)),
      announcedItemCount_(textsIn(initialInformation.at(kSFOperationItemsKey)).size()) {
    updateWithInformation(initialInformation);
}

void SFFlicketTransfer::updateWithInformation(const Dictionary& results) {
    metaData.updateWithInformation(results);
    totalBytes = results.get(kSFOperationTotalBytesKey, totalBytes);
    bytesCopied = results.get(kSFOperationBytesCopiedKey, bytesCopied);
    error = unarchive<Error>(results.at(kSFOperationErrorKey)).value_or(error);
    if (const auto* url = results.find<std::string>(kSFOperationDestinationURLKey)) customDestinationURL = *url;
    if (!results.find<Array>(kSFOperationItemsKey)) return;

    // The announced items are the sender's words. One that names a file of this device would be moved or deleted as
    // if it had been received.
    completedURLs.clear();
    std::size_t position = 0;
    for (std::string& url : textsIn(results.at(kSFOperationItemsKey))) {
        const bool announced = position++ < announcedItemCount_;
        if (!schemeOfURL(url).empty() && !(announced && isFileURL(url))) completedURLs.push_back(std::move(url));
    }
}

bool SFFlicketTransfer::needsAction() const {
    return userResponse_ == SFFlicketUserResponse::accepted && !possibleActions_.empty() && !selectedAction_;
}

template <class T>
void SFFlicketTransfer::change(T& field, T value) {
    const bool neededAction = needsAction();
    field = std::move(value);
    if (needsAction() != neededAction) tellObserver(ObservedKey::needsAction);
}

void SFFlicketTransfer::tellObserver(ObservedKey key) const {
    if (const auto held = observer) held(key);  // it may put another in its place
}

void SFFlicketTransfer::setUserResponse(SFFlicketUserResponse response) {
    if (response == userResponse_) return;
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
    Array actions;
    for (const SFFlicketAction& action : possibleActions_) actions.push_back(archive(action));
    return {{"identifier", identifier},
            {"metaData", metaData.encode()},
            {"transferState", static_cast<std::uint64_t>(transferState)},
            {"failureReason", static_cast<std::uint64_t>(failureReason)},
            {"userResponse", static_cast<std::uint64_t>(userResponse_)},
            {"error", error ? archive(error) : Value()},
            {"totalBytes", totalBytes},
            {"bytesCopied", bytesCopied},
            {"customDestinationURL", customDestinationURL ? Value(*customDestinationURL) : Value()},
            {"completedURLs", toArray(completedURLs)},
            {"possibleActions", std::move(actions)},
            {"selectedAction", archiveIfAny(selectedAction_)},
            {"cancelAction", archiveIfAny(cancelAction)},
            {"contentsTitle", contentsTitle},
            {"contentsDescription", contentsDescription}};
}

std::optional<SFFlicketTransfer> SFFlicketTransfer::decode(const Dictionary& fields) {
    SFFlicketTransfer transfer;
    transfer.identifier = fields.get("identifier", "");
    if (transfer.identifier.empty()) return {};
    transfer.metaData = SFFlicketTransferMetaData::decode(fields.get("metaData", Dictionary{}));
    transfer.transferState = SFFlicketTransferState{fields.get("transferState", 0u)};
    transfer.failureReason = SFFlicketTransferFailureReason{fields.get("failureReason", 0u)};
    transfer.userResponse_ = SFFlicketUserResponse{fields.get("userResponse", 0u)};
    transfer.error = unarchive<Error>(fields.at("error")).value_or(Error{});
    transfer.totalBytes = fields.get("totalBytes", std::int64_t{0});
    transfer.bytesCopied = fields.get("bytesCopied", std::int64_t{0});
    transfer.customDestinationURL = fields.at("customDestinationURL").to<std::string>();
    transfer.completedURLs = textsIn(fields.at("completedURLs"));
    for (const Value& entry : fields.get("possibleActions", Array{}))
        if (auto action = unarchive<SFFlicketAction>(entry)) transfer.possibleActions_.push_back(std::move(*action));
    transfer.selectedAction_ = unarchive<SFFlicketAction>(fields.at("selectedAction"));
    transfer.cancelAction = unarchive<SFFlicketAction>(fields.at("cancelAction"));
    transfer.contentsTitle = fields.get("contentsTitle", "");
    transfer.contentsDescription = fields.get("contentsDescription", "");
    return transfer;
}
