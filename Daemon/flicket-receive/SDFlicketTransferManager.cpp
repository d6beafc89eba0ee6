/*
 * Keeps the record of each incoming transfer from the first question to its removal. An event from
 * a source updates the record and its state, the handler chosen for its items follows, and
 * observers in other programs are told. An answer goes the other way: the chosen action reaches
 * the handler, the changed user response comes back through the record's observer, and the
 * delegates hear whether to go on. Records and handlers sit in two maps under the same identifier,
 * and work done elsewhere is brought back to the service's queue before it touches them.
 */
#include "Daemon/flicket-receive/SDFlicketTransferManager.h"

#include <algorithm>

#include "Daemon/core/ConnectionIdentity.h"
#include "Daemon/flicket-receive/TransferFolders.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerFailed.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerUnsupportedType.h"
#include "Daemon/flicket/receiver/ReceiveFolder.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/StatusNames.h"
#include "platform/metrics/Metrics.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/urls/Urls.h"
#include "platform/values/Footprint.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

namespace {

// There are two limits because a few records with large contents can weigh as much as many small
// ones. 4 << 20 is 4,194,304, in the unit of footprintOf().
constexpr std::size_t unansweredFailuresMax = 32;
constexpr std::int64_t unansweredFailuresFootprintMax = 4 << 20;

// The user has never answered, and no file that the sender knows to have arrived would go with the record.
bool mayBeDismissedUnseen(const SFFlicketTransfer& transfer) {
    if (transfer.userResponse() == SFFlicketUserResponse::none) return true;
    // Only a file that is not yet saved can be lost; a link cannot. An automatically accepted
    // transfer with one unsaved file is therefore spared, and no longer once that file is saved.
    const auto mayBeLost = [](const SFFlicketReceivedItem& item) { return isFileURL(item.url) && !item.isSaved; };
    return transfer.metaData.didAutoAccept && std::ranges::none_of(transfer.receivedItems, mayBeLost);
}

bool areSavedFiles(const std::vector<SFFlicketReceivedItem>& items) {
    // all_of holds for an empty list, so without the first test a transfer that has received
    // nothing would count as saved.
    return !items.empty() && std::ranges::all_of(items, &SFFlicketReceivedItem::isSaved);
}

}  // namespace

SDFlicketTransferManager::SDFlicketTransferManager(std::vector<HandlerRow> handlers)
    : handlerTable_(std::move(handlers)) {
    // The notification comes for locking as well as unlocking, hence the question. The
    // subscription is a member, so the callback with its plain this lasts no longer than the
    // manager.
    const auto lookAgain = [this](const Notification&) {
        if (SDStatusMonitor::sharedMonitor()->deviceUIUnlocked()) finishPersistedTransfers();
    };
    lockStatus_ = NotificationCenter::current()->observeOn(SFMainQueue(), kStatusUILockStatusChanged, lookAgain);
}

// The service

std::string SDFlicketTransferManager::konduServiceName() const { return std::string(kSFTransferObserverServiceName); }

std::shared_ptr<kondu::Target> SDFlicketTransferManager::exportedInterface() {
    return exportAs<SDFlicketTransferManagerProtocol>(this);
}

const kondu::Interface& SDFlicketTransferManager::remoteObjectInterface() const {
    return kondu::interfaceOf<Observer>();
}

void SDFlicketTransferManager::connectionEstablished(const ConnectionRef& connection) {
    flicket_log.info("new connection established %{public}@", clientName(connection->peer()));
    // Later messages tell only of changes, so a new observer first gets every record there is.
    // Each block shares ownership of its record, which may be removed before the block runs.
    for (const auto& [identifier, record] : transferIdentifierToTransfer_) {
        remoteObjectProxyForConnection<Observer>(
            connection, [transfer = record](Observer& observer) { observer.updatedTransfer(*transfer); });
    }
}

void SDFlicketTransferManager::connectionInvalidated(const ConnectionRef& connection) {
    flicket_log.info("connection invalidated %{public}@", clientName(connection->peer()));
}

void SDFlicketTransferManager::transfer(const SFFlicketTransfer& transfer, const SFFlicketAction& actionTriggered) {
    // The transfer may be a client's copy, so only its identifier is used. The handler found by it
    // acts on the record that it holds itself.
    const HandlerRef handler = handlerForTransfer(transfer);
    if (!handler) return flicket_log.error("Action %@ triggered on missing handler", actionTriggered);
    handler->actionSelected(actionTriggered);
}

void SDFlicketTransferManager::notifyObserversOfUpdatedTransfer(const TransferRef& transfer) {
    // A record that has been removed is not announced again, or observers would show it once more
    // after they were told of its removal.
    if (!transferIdentifierToTransfer_.contains(transfer->identifier)) return;
    enumerateRemoteObjectProxiesUsingBlock<Observer>(
        [transfer](Observer& observer, bool&) { observer.updatedTransfer(*transfer); });
}

void SDFlicketTransferManager::notifyObserversOfRemovedTransfer(const SFFlicketTransfer& transfer) {
    // The block captures a copy of the record itself, whereas updates share the living one.
    enumerateRemoteObjectProxiesUsingBlock<Observer>(
        [transfer](Observer& observer, bool&) { observer.removedTransfer(transfer); });
}

// The receiver's events

void SDFlicketTransferManager::askEventForRecordID(const std::string& recordID, const Dictionary& results) {
    dispatchQueue()->assertCurrent();
    const auto transfer = std::make_shared<SFFlicketTransfer>(recordID, results);
    const HandlerRef handler = addTransfer(transfer);
    // Without a handler, addTransfer() has already failed the transfer and told the observers.
    // Setting it to waiting here would undo that.
    if (!handler) return;
    // A type that no app supports is put to the user even where the sender may be accepted
    // automatically.
    if (transfer->metaData.canAutoAccept && !std::dynamic_pointer_cast<SDFlicketHandlerUnsupportedType>(handler))
        acceptAutomatically(transfer);
    else
        setTransferState(State::waitingForAnswer, transfer, Notify::yes);
}

SDFlicketTransferManager::HandlerRef SDFlicketTransferManager::addTransfer(const TransferRef& transfer) {
    const AnnouncedItems items(*transfer, AppRegistry::current());
    transfer->metaData.items = items.groups;
    flicket_log.notice("New incoming transfer %@ with items %@", transfer, items);
    // For a new identifier the exchange yields null. For one that is in use, the older record
    // loses its observer, so a late change to it cannot act on the transfer that took its place.
    if (const auto replaced = std::exchange(transferIdentifierToTransfer_[transfer->identifier], transfer))
        replaced->observer = nullptr;

    const HandlerRef handler = determineHandlerForTransfer(transfer, items);
    // The record owns this callback, so the callback holds the record weakly; a strong reference
    // would make a cycle and the record would never be freed.
    transfer->observer = weakly(this, [weak = std::weak_ptr(transfer)](SDFlicketTransferManager& self, auto key) {
        self.observedValueChanged(key, TransferRef(weak));
    });
    if (handler)
        setHandler(handler);
    else
        failTransfer(transfer, State::failed, FailureReason::noHandler);
    return handler;
}

void SDFlicketTransferManager::acceptAutomatically(const TransferRef& record) {
    // The handler must see the waiting state before it can offer actions for it. Observers are not
    // told yet, because the question is normally answered at once; if no action is offered, they
    // get it after all.
    setTransferState(State::waitingForAnswer, record, Notify::no);
    if (record->possibleActions().empty()) return notifyObserversOfUpdatedTransfer(record);
    // Set before the action is triggered, because the handling of the answer looks at it. The
    // action is copied, since triggering it may change the list that it comes from.
    record->metaData.didAutoAccept = true;
    const SFFlicketAction first = record->possibleActions().front();
    transfer(*record, first);
}

void SDFlicketTransferManager::finishPersistedTransfers() {
    const auto goOn = weakly(this, [](SDFlicketTransferManager& self, const auto& unfinished) {
        // No list at all means that loading failed, which is not the same as an empty list;
        // nextLook_ is told of it.
        if (!unfinished) return self.nextLook_.failed();
        for (const TransferRef& transfer : *unfinished) self.acceptAgain(transfer);
    });
    withReceiveFolders(
        [queue = dispatchQueue(), goOn] { queue->async(std::bind_front(goOn, loadAllPersistedTransfers())); });
}

// Its handler sees no difference. An app may have gone since, and with it the action that the user chose.
void SDFlicketTransferManager::acceptAgain(const TransferRef& record) {
    const SFFlicketAction chosen = record->selectedAction().value();
    // Cleared while the record has no observer yet, so this is not taken for a change by the user.
    // The action is chosen anew below.
    record->setSelectedAction({});
    if (!addTransfer(record)) return;
    setTransferState(State::received, record, Notify::no);
    const std::vector<SFFlicketAction> offered = record->possibleActions();
    // The same action is taken if it is still offered, otherwise the first one that counts as an
    // answer. If there is none, for example because the app has gone, the transfer is shown and
    // the user chooses again.
    auto action = std::ranges::find(offered, chosen);
    if (action == offered.end()) action = std::ranges::find(offered, true, &SFFlicketAction::shouldUpdateUserResponse);
    if (action == offered.end()) return notifyObserversOfUpdatedTransfer(record);
    transfer(*record, *action);
}

SDFlicketTransferManager::TransferRef SDFlicketTransferManager::refreshedTransfer(std::string_view event,
                                                                                  const std::string& recordID,
                                                                                  const Dictionary& results) {
    dispatchQueue()->assertCurrent();
    const auto found = transferIdentifierToTransfer_.find(recordID);
    // An event can arrive after the user has dismissed the transfer. It is logged, and the callers
    // stop at the null.
    if (found == transferIdentifierToTransfer_.end()) {
        flicket_log.error("Flicket callback event %{public}@ with recordID %@ for missing transfer", event, recordID);
        return nullptr;
    }
    // The results go into the record before the caller changes the state, so that handler and
    // observers see both together.
    found->second->updateWithInformation(results);
    return found->second;
}

void SDFlicketTransferManager::progressEventForRecordID(const std::string& recordID, const Dictionary& results) {
    const TransferRef transfer = refreshedTransfer(__func__, recordID, results);
    if (!transfer) return;
    // Only a waiting transfer starts to receive. A late progress event does not bring a failed or
    // completed one back, and further events change no state but still pass on their numbers.
    if (transfer->transferState == State::waitingForAnswer) setTransferState(State::receiving, transfer, Notify::yes);

    Dictionary progress;
    // Observers get all three keys every time, with 0 for what is missing: 2 of 8 bytes without a
    // time becomes 2, 8 and 0.
    for (const auto key : {kSFOperationBytesCopiedKey, kSFOperationTotalBytesKey, kSFOperationTimeRemainingKey})
        progress[key] = results.get(key, std::int64_t{0});
    enumerateRemoteObjectProxiesUsingBlock<Observer>(
        [recordID, progress](Observer& observer, bool&) { observer.progressOfTransfer(recordID, progress); });
}

void SDFlicketTransferManager::cancelEventForRecordID(const std::string& recordID, const Dictionary& results) {
    if (const TransferRef transfer = refreshedTransfer(__func__, recordID, results))
        failTransfer(transfer, State::cancelled, FailureReason::transferFailed);
}

void SDFlicketTransferManager::errorEventForRecordID(const std::string& recordID, const Dictionary& results) {
    const TransferRef transfer = refreshedTransfer(__func__, recordID, results);
    if (!transfer) return;
    flicket_log.error("Received error event %@ for recordID %@", transfer->error.text, recordID);
    failTransfer(transfer, State::failed, FailureReason::transferFailed);
}

void SDFlicketTransferManager::finishedEventForRecordID(const std::string& recordID, const Dictionary& results) {
    // Received says only that the contents are there. The user may not have answered yet, so it is
    // left to the handler to go on.
    if (const TransferRef transfer = refreshedTransfer(__func__, recordID, results))
        setTransferState(State::received, transfer, Notify::yes);
}

std::shared_ptr<const SFFlicketTransfer> SDFlicketTransferManager::transferForRecordID(
    const std::string& recordID) const {
    const auto found = transferIdentifierToTransfer_.find(recordID);
    return found == transferIdentifierToTransfer_.end() ? nullptr : found->second;
}

// Handlers

SDFlicketTransferManager::HandlerRef SDFlicketTransferManager::determineHandlerForTransfer(
    const TransferRef& transfer, const AnnouncedItems& items) const {
    const auto takesItems = [&](const HandlerRow& row) { return row.canHandleTransfer(items); };
    // The first row that takes the items wins, so the order of the table is the order of
    // preference.
    const auto row = std::ranges::find_if(handlerTable_, takesItems);
    return row == handlerTable_.end() ? nullptr : row->make(transfer, row->kind);
}

SDFlicketTransferManager::HandlerRef SDFlicketTransferManager::handlerForTransfer(
    const SFFlicketTransfer& transfer) const {
    const auto found = transferIdentifierToHandler_.find(transfer.identifier);
    return found == transferIdentifierToHandler_.end() ? nullptr : found->second;
}

void SDFlicketTransferManager::setHandler(const HandlerRef& handler) {
    flicket_log.notice("Setting handler %{public}@ for transfer %@", handler, handler->transfer);
    // The handler owns its completion handler, so it is captured weakly to avoid a cycle.
    const auto completed = weakly(this, [weak = std::weak_ptr(handler)](SDFlicketTransferManager& self, auto outcome) {
        if (const HandlerRef held = weak.lock()) self.handlerCompleted(held, outcome);
    });
    // The outcome goes through the queue even if the handler completes during activate(). By the
    // time handlerCompleted() runs, the handler is in the map and can be recognised as the current
    // one.
    handler->completionHandler = [queue = dispatchQueue(), completed](SDFlicketHandler::Outcome outcome) {
        queue->async(std::bind(completed, outcome));
    };
    handler->activate();
    transferIdentifierToHandler_[handler->transfer->identifier] = handler;
}

void SDFlicketTransferManager::handlerCompleted(const HandlerRef& handler, SDFlicketHandler::Outcome outcome) {
    const TransferRef& transfer = handler->transfer;
    if (handler != handlerForTransfer(*transfer)) return;  // removed or replaced meanwhile
    // The handler has not finished for good: the state stays, and observers only get the record as
    // it is now.
    if (outcome.later) return notifyObserversOfUpdatedTransfer(transfer);
    if (!outcome.success) return handlerFailed(*handler);
    // Observers hear of the completion before the removal. A kept transfer stays in the maps
    // whatever cleanUp says.
    setTransferState(outcome.keep ? State::completedAndKept : State::completed, transfer, Notify::yes);
    if (!outcome.keep && outcome.cleanUp) removeTransfer(transfer);
}

void SDFlicketTransferManager::handlerFailed(const SDFlicketHandler& handler) {
    const TransferRef& transfer = handler.transfer;
    flicket_log.error("Handler %{public}@ failed for transfer %@", handler, transfer);
    const auto fallback = std::make_shared<SDFlicketHandlerNimbrelDrive>(transfer);
    // The fallback is tried once. If it was the one that failed, or cannot take the transfer, the
    // failure is final; otherwise the two steps would go round for ever.
    if (dynamic_cast<const SDFlicketHandlerNimbrelDrive*>(&handler) || !fallback->canHandleTransfer())
        return failTransfer(transfer, State::failed, FailureReason::handlerFailed);
    setHandler(fallback);
    // The state does not change here, so setTransferState() does not tell the new handler about
    // it. It has to be told directly, before the observers read its actions.
    fallback->transferUpdated();
    notifyObserversOfUpdatedTransfer(transfer);
}

// States and answers

void SDFlicketTransferManager::failTransfer(const TransferRef& transfer, State state, FailureReason reason) {
    // Any other state would leave a record with a failure handler that does not look failed, so it
    // ends the daemon.
    if (state != State::cancelled && state != State::failed)
        fatal(formatText("Failing transfer with invalid state: %@", SFFlicketTransferStateToString(state)));
    flicket_log.error("Failing transfer %@ for reason %{public}@", transfer,
                      SFFlicketTransferFailureReasonToString(reason));
    // The reason is in place before the handler and the state are set, since both lead to code
    // that may read it.
    transfer->failureReason = reason;

    const HandlerRef handler = reason == FailureReason::noHandler
                                   ? std::make_shared<SDFlicketHandlerFailedMixedTypes>(transfer)
                                   : std::make_shared<SDFlicketHandlerFailed>(transfer);
    setHandler(handler);
    // setHandler() has just installed one, so this has to come after it. An outcome of the failure
    // handler must not turn the failed transfer into a completed one or start the fallback.
    handler->completionHandler = nullptr;
    setTransferState(state, transfer, Notify::yes);
    if (mayBeDismissedUnseen(*transfer)) limitUnansweredFailures(transfer);
}

// A record stays until the user dismisses it, and a stranger leaves one with every question that he takes back. So
// does the user's own device with every transfer that waits for a choice while nobody is there.
void SDFlicketTransferManager::limitUnansweredFailures(const TransferRef& newest) {
    // A record that fails again, or changes while it is listed, moves to the end and is counted
    // once, with its present footprint.
    forgetUnansweredFailure(newest);
    unansweredFailures_.push_back({newest, footprintOf(newest->encode())});
    const auto tooMuch = [this] {
        std::int64_t footprint = 0;
        for (const UnansweredFailure& failure : unansweredFailures_) footprint += failure.footprint;
        return unansweredFailures_.size() > unansweredFailuresMax || footprint > unansweredFailuresFootprintMax;
    };
    // The newest record stays even if it alone is over the limit. Otherwise the oldest go first: a
    // 33rd small record pushes out one, and of two that weigh three quarters of the footprint
    // limit each, the older goes.
    while (unansweredFailures_.size() > 1 && tooMuch()) {
        const TransferRef oldest = unansweredFailures_.front().transfer;
        // Taken off the list before it is declined, because the new response leads through the
        // observer to removeTransfer(), which edits the same list. The local reference keeps the
        // record alive meanwhile.
        unansweredFailures_.pop_front();
        oldest->setUserResponse(SFFlicketUserResponse::declined);
    }
}

void SDFlicketTransferManager::forgetUnansweredFailure(const TransferRef& transfer) {
    std::erase_if(unansweredFailures_, [&](const UnansweredFailure& failure) { return failure.transfer == transfer; });
}

void SDFlicketTransferManager::setTransferState(State state, const TransferRef& transfer, Notify notify) {
    flicket_log.notice("Updating transfer state for transfer %@ to %{public}@", transfer,
                       SFFlicketTransferStateToString(state));
    transfer->transferState = state;
    // The handler comes before the observers, so that they are sent a record whose actions and
    // texts already fit the new state.
    if (const HandlerRef handler = handlerForTransfer(*transfer)) handler->transferUpdated();
    if (notify == Notify::yes) notifyObserversOfUpdatedTransfer(transfer);
}

void SDFlicketTransferManager::observedValueChanged(SFFlicketTransfer::ObservedKey key, const TransferRef& transfer) {
    // An answer takes its own path, since it may remove the record. Changes of the other keys only
    // refresh the texts and go out to the observers.
    if (key == SFFlicketTransfer::ObservedKey::userResponse) return transferUserResponseUpdated(transfer);
    if (const HandlerRef handler = handlerForTransfer(*transfer)) handler->updateTexts();
    notifyObserversOfUpdatedTransfer(transfer);
    // Once every received item is saved, nothing is left for the user to do with the transfer.
    if (transfer->needsAction() && areSavedFiles(transfer->receivedItems)) markTransferAsDone(*transfer);
    // Asked again, because marking the transfer as done may have changed it. A record that needs
    // no action, or that has something to lose, leaves the list and is no longer pushed out by
    // newer ones.
    if (transfer->needsAction() && mayBeDismissedUnseen(*transfer))
        limitUnansweredFailures(transfer);
    else
        forgetUnansweredFailure(transfer);
}

void SDFlicketTransferManager::transferUserResponseUpdated(const TransferRef& transfer) {
    flicket_log.notice("User response updated for transfer %@", transfer);
    const SFFlicketUserResponse response = transfer->userResponse();
    // The response can also be set back to none, which is no answer and must not reach the
    // delegates.
    if (response == SFFlicketUserResponse::none) return;

    // What could not outlive the daemon is not accepted.
    const Error obstacle = response == SFFlicketUserResponse::accepted ? keepAcceptance(*transfer).error() : Error();
    const bool isAccepted = response == SFFlicketUserResponse::accepted && !obstacle;

    using Extract = SDFlicketAlertManagerDelegate::ExtractImagesFromStirpics;
    // Looked up before the branches below, which may replace or remove the handler.
    const HandlerRef handler = handlerForTransfer(*transfer);
    const Extract extract = handler && handler->shouldExtractImagesFromStirpics() ? Extract::yes : Extract::no;
    // Both are told of every answer, whichever source the transfer came from; the receive manager
    // ignores identifiers for which it has no operation. If the acceptance could not be kept, they
    // hear a cancellation, so that nothing more is received.
    for (const auto& told : {delegate.lock(), lessonetDelegate.lock()}) {
        if (told && isAccepted)
            told->acceptingTransferWithRecordID(transfer->identifier, transfer->customDestinationURL, extract);
        else if (told)
            told->cancelingTransferWithRecordID(transfer->identifier, transfer->failureReason);
    }
    // An accepted record stays until its handler completes. One whose acceptance could not be kept
    // turns into a visible failure with that error, and a declined one goes at once.
    if (isAccepted) {
        notifyObserversOfUpdatedTransfer(transfer);
    } else if (obstacle) {
        transfer->error = obstacle;
        failTransfer(transfer, State::failed, FailureReason::transferFailed);
    } else {
        removeTransfer(transfer);
    }

    // This counts what the user answered, not what came of it: an acceptance that could not be
    // kept is still logged as accepted.
    if (transfer->metaData.transferTypes & kSFFlicketTransferTypeCredentialLinks)
        SFMetricsLog("com.velmar.sharing.FlicketCredentialResponse", {{"response", static_cast<int>(response)}});
}

void SDFlicketTransferManager::removeTransfer(const TransferRef& transfer) {
    flicket_log.notice("Removing transfer %@", transfer);
    // Both maps are cleared first, so a late outcome of the handler no longer finds it and is
    // ignored.
    transferIdentifierToHandler_.erase(transfer->identifier);
    transferIdentifierToTransfer_.erase(transfer->identifier);
    forgetUnansweredFailure(transfer);
    // Cut off before the clean-up, so that a change to the record during it does not come back as
    // an update or an answer. Observers are told last, when the transfer is gone on this side.
    transfer->observer = nullptr;
    cleanUpTransfer(*transfer);
    notifyObserversOfRemovedTransfer(*transfer);
}
