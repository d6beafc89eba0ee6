/*
 * Carries a transfer from its arrival to the end of the action chosen for it. transferUpdated()
 * offers actions, actionSelected() records the user's choice on the transfer, and
 * triggerSelectedActionIfAppropriate() runs it once the transfer's state and the lock allow. The
 * selection on the transfer is the shared state: while it is set, the action is waiting, and each
 * update of the transfer or change of the lock tries it again. Subclasses add their own actions
 * and end them through complete() or postpone().
 */
#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"

#include <algorithm>

#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/StatusNames.h"
#include "platform/notices/NotificationCenter.h"
#include "vuvidir/Localized.h"
#include "vuvidir/Logs.h"
#include "vuvidir/Queues.h"

// The item tests read transfer, because record has already been moved from. A mixed list sets both
// flags and an empty one sets neither.
SDFlicketHandler::SDFlicketHandler(TransferRef record, const HandlerKind& kind)
    : transfer(std::move(record)),
      kind_(kind),
      hasFiles_(std::ranges::any_of(transfer->metaData.items, &SFFlicketTransferItem::isFile)),
      hasLinks_(!std::ranges::all_of(transfer->metaData.items, &SFFlicketTransferItem::isFile)) {
    if (!kind_.bundleIdentifier.empty()) bundleProxy_ = registry_->bundleRecord(kind_.bundleIdentifier);
}

std::string SDFlicketHandler::description() const {
    return formatText("<%@ %p, transferIdentifier: %@%@>", kind_.className, this, transfer->identifier,
                      bundleProxy_ ? ", bundleProxy: " + bundleProxy_->bundleIdentifier : "");
}

void SDFlicketHandler::activate() {
    // Done here and not in the constructor, where a virtual call would not reach a subclass's
    // transferTypes().
    transfer->metaData.transferTypes = transferTypes();
    // Without this an action held back by the lock would wait for the next update of the transfer.
    lockStatus_ = NotificationCenter::current()->observeOn(
        SFMainQueue(), kStatusUILockStatusChanged,
        weakly(this, [](SDFlicketHandler& self, const Notification&) { self.triggerSelectedActionIfAppropriate(); }));
}

std::int64_t SDFlicketHandler::transferTypes() const {
    std::int64_t types = kind_.transferTypes;
    if (hasFiles_) types |= kSFFlicketTransferTypeFiles;
    if (hasLinks_) types |= kSFFlicketTransferTypeLinks;
    return types;
}

std::size_t SDFlicketHandler::totalSharedItemsCount() const {
    std::size_t count = 0;
    // One item can stand for several things: counts of 1 and 3 make 4.
    for (const SFFlicketTransferItem& item : transfer->metaData.items) count += item.count;
    return count;
}

void SDFlicketHandler::transferUpdated() {
    // Keeps the handler alive to the end of the method, even if a call in it releases the last
    // other reference.
    const auto self = shared_from_this();
    const State state = transfer->transferState;
    // A waiting action goes first. Actions already on offer are left alone; new ones are made only
    // when there are none, and for a kept transfer that is the open action.
    if (transfer->selectedAction()) {
        triggerSelectedActionIfAppropriate();
    } else if (transfer->possibleActions().empty()) {
        if (state == State::completedAndKept)
            prepareOrPerformOpenAction();
        else if (state != State::none && state != State::completed)
            updatePossibleActions();
    }
    updateTexts();
}

void SDFlicketHandler::updatePossibleActions() {
    // Made once, then kept over later updates. It can run from the question until the files are
    // received, but no longer once an action is running.
    if (!transfer->cancelAction) {
        const std::string title = SFLocalizedStringForKey("DECLINE_BUTTON_TITLE");
        transfer->cancelAction = makeAction("SDCancelActionIdentifier", title, title);
        transfer->cancelAction->minRequiredTransferState = State::waitingForAnswer;
        transfer->cancelAction->maxTransferState = State::received;
    }
    // After a cancelled or failed transfer there is nothing to open, so the missing app is not
    // offered.
    const bool endedBadly = transfer->transferState == State::cancelled || transfer->transferState == State::failed;
    if (handlingAppIsMissing() && !endedBadly) transfer->setPossibleActions({uninstalledAppAction()});
}

// No success: the items must still be there when the app has been restored, so the cloud drive is offered.
SFFlicketAction SDFlicketHandler::uninstalledAppAction() {
    const AppRef placeholder = registry_->applicationRecord(kind_.bundleIdentifier);
    SFFlicketAction action = makeAction("SDUninstalledAppActionIdentifier",
                                        placeholder ? placeholder->localizedName : std::string(kind_.bundleIdentifier),
                                        singleItemActionTitle());
    action.actionHandler = weakly(this, [](SDFlicketHandler& self) {
        self.reportFailedOpen(std::string(self.kind_.bundleIdentifier));
        self.complete({.success = false});
    });
    return action;
}

void SDFlicketHandler::prepareOrPerformOpenAction() {
    const std::string title = SFLocalizedStringForKey("OPEN_BUTTON_TITLE");
    SFFlicketAction action = makeAction("SDOpenActionIdentifier", title, title);
    // Equal limits tie the action to this one state: earlier it waits, later it is dropped.
    action.minRequiredTransferState = action.maxTransferState = State::completedAndKept;
    action.actionHandler =
        weakly(this, [](SDFlicketHandler& self) { self.openURLs(self.transfer->urlsToOpen(), [](bool) {}); });
    transfer->setPossibleActions({std::move(action)});
}

SFFlicketAction SDFlicketHandler::makeAction(std::string_view identifier, std::string title,
                                             std::string singleItemTitle) const {
    return {transfer->identifier, std::string(identifier), std::move(title), std::move(singleItemTitle)};
}

SFFlicketAction SDFlicketHandler::defaultActionForBundleProxy(const AppRef& bundleProxy) const {
    if (!bundleProxy) fatal("Cannot generate default action for nil bundleProxy");
    return makeAction(bundleProxy->bundleIdentifier, bundleProxy->localizedName, singleItemActionTitle());
}

void SDFlicketHandler::actionSelected(const SFFlicketAction& action) {
    const auto self = shared_from_this();
    // Declining is settled here and triggers no action.
    if (action == transfer->cancelAction) {
        transfer->setSelectedAction(transfer->cancelAction);
        return transfer->setUserResponse(SFFlicketUserResponse::declined);
    }

    const auto& possible = transfer->possibleActions();
    // The search runs from the back, so of several equal actions the last one is taken.
    const auto found = std::find(possible.rbegin(), possible.rend(), action);
    if (found == possible.rend()) return flicket_log.error("Failed to find localAction for %@", action);

    // Read before setPossibleActions() empties the list that found points into.
    const bool accepts = found->shouldUpdateUserResponse;
    transfer->setSelectedAction(*found);
    transfer->setPossibleActions({});
    if (accepts) {
        // Preparation happens for the first answer only; a later choice finds the response already
        // set.
        if (transfer->userResponse() == SFFlicketUserResponse::none) prepareForAccept();
        transfer->setUserResponse(SFFlicketUserResponse::accepted);
    }
    triggerSelectedActionIfAppropriate();
}

void SDFlicketHandler::triggerSelectedActionIfAppropriate() {
    const std::optional<SFFlicketAction> action = transfer->selectedAction();
    if (!action) return;
    // Too early keeps the selection, so that a later update tries again. Too late, as below,
    // clears it, since the state has moved past the action's range.
    if (transfer->transferState < action->minRequiredTransferState)
        return flicket_log.info("Delaying trigger of action %@ till transferState reaches requirement", action);
    if (transfer->transferState > action->maxTransferState) {
        flicket_log.notice("Cannot trigger action %@ as it is past requirement", action);
        return transfer->setSelectedAction({});
    }
    if (action->requiresUnlockedUI && !SDStatusMonitor::sharedMonitor()->deviceUIUnlocked())
        return flicket_log.info("Delaying trigger of action %@ till UI unlock", action);

    if (transfer->transferState == State::received) transfer->transferState = State::actionRunning;
    flicket_log.notice("Triggering action %@", action);
    // Cleared before the handler runs, so that an update coming in meanwhile does not start the
    // action twice. The local copy stays valid, and runningAction_ lets postpone() restore the
    // selection.
    transfer->setSelectedAction({});
    transfer->error = {};
    runningAction_ = action;
    if (!action->actionHandler) return;
    // An action that counts as accepting goes through saveInDownloads(), which is given the
    // handler; others run it at once.
    action->shouldUpdateUserResponse ? saveInDownloads(action->actionHandler) : action->actionHandler();
}

void SDFlicketHandler::complete(Outcome outcome) const {
    if (completionHandler) completionHandler(outcome);
}

// Undoes the clearing done at the trigger: the action is selected again, so the next update or
// unlock retries it. The error stays on the transfer until that retry resets it, and the outcome
// says "later" to tell this from a final failure.
void SDFlicketHandler::postpone(const Error& obstacle) {
    flicket_log.error("Postponing action %@: %@", runningAction_, obstacle);
    transfer->error = obstacle;
    transfer->setSelectedAction(runningAction_);
    postponed_.failed();
    complete({.success = false, .later = true});
}
