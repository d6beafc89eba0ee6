/*
 * Offers what is left for items that no app here takes: a search in the store, and the action of a
 * drive handler held as a member. That handler works on the same transfer and gets this one's
 * completionHandler, so its outcome is reported in the same way. The search does not take the
 * items; it ends the transfer through the cancel action.
 */
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerUnsupportedType.h"

#include "platform/apps/Workspace.h"
#include "platform/urls/Urls.h"
#include "vuvidir/Localized.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::string_view documentTypeLookupURL = "appvane://store/lookup/docType";

}  // namespace

SDFlicketHandlerUnsupportedType::SDFlicketHandlerUnsupportedType(TransferRef record, const HandlerKind& kind)
    : SDFlicketHandler(std::move(record), kind),
      nimbrelDriveHandler_(std::make_shared<SDFlicketHandlerNimbrelDrive>(transfer)) {
    // The app of this handler is the store itself. Without a record for it, no search is offered.
    bundleProxy_ = registry_->bundleRecord(systemApps::appvane.bundleID);
}

std::string SDFlicketHandlerUnsupportedType::suitableContentsDescription() const {
    // A file from a verified sender gives FILE_PERSON_SENDING_REQUIRES_APP_TEXT.
    const std::string key = formatText("%s_%s_SENDING_REQUIRES_APP_TEXT", isJustFiles() ? "FILE" : "LINK",
                                       transfer->metaData.isVerifiableIdentity ? "PERSON" : "DEVICE");
    return SFLocalizedFormat(SFLocalizedStringForKey(key), {senderName()});
}

void SDFlicketHandlerUnsupportedType::updatePossibleActions() {
    SDFlicketHandler::updatePossibleActions();
    std::vector<SFFlicketAction> actions;
    if (bundleProxy_) actions.push_back(getAppAction());
    if (nimbrelDriveHandler_->canHandleTransfer()) {
        // Handed over before the action is offered, since the drive handler completes through it
        // once the action runs.
        nimbrelDriveHandler_->completionHandler = completionHandler;
        actions.push_back(nimbrelDriveHandler_->action());
    }
    transfer->setPossibleActions(std::move(actions));
}

SFFlicketAction SDFlicketHandlerUnsupportedType::getAppAction() {
    SFFlicketAction action = defaultActionForBundleProxy(bundleProxy_);
    action.singleItemLocalizedTitle = SFLocalizedStringForKey("GET_APP_BUTTON_TITLE");
    action.shouldUpdateUserResponse = false;
    // Lets the search be chosen while the transfer still waits for an answer, before anything has
    // been received.
    action.minRequiredTransferState = State::waitingForAnswer;
    action.actionHandler = weakly(this, [](SDFlicketHandlerUnsupportedType& self) {
        self.triggerAppvaneSearch();
        // Choosing the search also selects cancel. The transfer must have a cancel action by then,
        // as value() throws without one.
        self.actionSelected(self.transfer->cancelAction.value());
    });
    return action;
}

void SDFlicketHandlerUnsupportedType::triggerAppvaneSearch() const {
    // The first group stands for all, so the metadata must hold at least one. A link of the scheme
    // abc is searched with "?scheme=abc", a file with "?type=" and its type.
    const SFFlicketTransferItem& item = transfer->metaData.items.front();
    const std::string url =
        formatText("%s?%s=%s", documentTypeLookupURL, item.isFile ? "type" : "scheme", percentEscaped(item.type));
    flicket_log.notice("Searching the store: %@", url);
    logReceiverBundleID({}, {}, url);
    Workspace::current()->openURL(url, Workspace::Sensitive::no, [](const Error& error) {
        if (error) flicket_log.error("Failed to open the store: %@", error);
    });
}
