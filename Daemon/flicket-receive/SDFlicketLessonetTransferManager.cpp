/*
 * Serves clients that carry out transfers of their own and report on them. A report is checked,
 * stripped of what a client may not decide, and passed to the alert manager as the matching event;
 * the user's answers travel back to the connected clients. For each transfer a client has begun,
 * reported_ remembers the connection, the alert manager's record and the published progress. Later
 * reports are measured against that entry, so a transfer has to begin with a report in the asking
 * state. The reports are handled on the service's queue.
 */
#include "Daemon/flicket-receive/SDFlicketLessonetTransferManager.h"

#include "Daemon/core/ConnectionIdentity.h"
#include "Daemon/flicket-receive/TransferFolders.h"
#include "Daemon/flicket/receiver/ReceiveFolder.h"
#include "Daemon/flicket/support/FlicketFiles.h"
#include "Daemon/status/FileHelpers.h"
#include "platform/values/Archive.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

namespace {

constexpr Duration progressRemovalDelay = 2s;

// The item's place in the folder, with links resolved; nothing when it is not there.
std::optional<Path> resolvedInside(const Path& folder, const Path& item) {
    // Only the base, two levels up, is resolved; the transfer's own folders are appended as named.
    // Were one of them a link to elsewhere, the item's real place would not lie below this path
    // and would be refused.
    std::error_code problem;
    const Path base = folder.parent_path().parent_path();
    const Path realFolder = canonical(base, problem) / folder.lexically_relative(base);
    const Path inside = problem ? Path() : canonical(item, problem).lexically_relative(realFolder);
    // For a folder "/t/7/in", an item that resolves to "/t/7/x" gives "../x" and is refused, and
    // so is the folder itself, which gives ".". An item that does not exist fails in canonical.
    if (problem || inside.empty() || inside == "." || *inside.begin() == "..") return {};
    return folder / inside;
}

// What is taken of a client's information. Files count only once they are all there, and icons are shown nowhere.
Dictionary resultsOfReport(Dictionary information, SFLessonetTransferState state, const Path& folder) {
    information.merge({{kSFOperationSenderIsMeKey, false}, {kSFOperationVerifiableIdentityKey, true}});
    information.erase(kSFOperationDestinationURLKey);
    for (const std::string_view key : {kSFOperationSmallFileIconKey, kSFOperationFileIconKey, kSFOperationSenderIconKey,
                                       kSFOperationReceiverIconKey})
        information.erase(key);
    // Without a list of items none is added, so the receiver of the event can tell "not mentioned"
    // from "empty".
    if (!information.contains(kSFOperationItemsKey)) return information;

    Array items;
    // Links pass in each state, files when finished. A progress report with one link and one file
    // therefore keeps just the link. A file outside the folder is logged and dropped, and the rest
    // still counts.
    for (const std::string& url : textsIn(information.at(kSFOperationItemsKey))) {
        if (!isFileURL(url))
            items.push_back(url);
        else if (state != SFLessonetTransferState::finished)
            continue;
        else if (const auto file = resolvedInside(folder, pathOfFileURL(url).value_or(Path())))
            items.push_back(fileURLForPath(*file));
        else
            flicket_log.error("Item %@ is not in the transfer's folder", url);
    }
    information[kSFOperationItemsKey] = std::move(items);
    return information;
}

}  // namespace

Subscription SDFlicketLessonetTransferManager::serve(std::shared_ptr<SDFlicketAlertManager> transferManager) {
    // Must be owned by a shared_ptr, since shared_from_this is used once a client connects. The
    // function in the Subscription holds the manager, which the delegate's weak pointer would not
    // keep alive.
    const auto manager = std::make_shared<SDFlicketLessonetTransferManager>(std::move(transferManager));
    manager->activateService();
    return Subscription([manager] { manager->invalidateService(); });
}

std::shared_ptr<kondu::Target> SDFlicketLessonetTransferManager::exportedInterface() {
    return exportAs<SDFlicketLessonetTransferManagerProtocol>(this);
}

void SDFlicketLessonetTransferManager::connectionEstablished(const ConnectionRef& connection) {
    flicket_log.notice("connection established %{public}@", clientName(connection->peer()));
    // Shares the manager's ownership but points to its delegate part. The alert manager keeps it
    // weakly, so the two do not hold each other for ever.
    transferManager_->lessonetDelegate = std::shared_ptr<SDFlicketAlertManagerDelegate>(shared_from_this(), this);
}

void SDFlicketLessonetTransferManager::connectionInvalidated(const ConnectionRef& connection) {
    // It stays the delegate even without clients: what they have finished may still be accepted.
    flicket_log.notice("connection invalidated %{public}@", clientName(connection->peer()));
    // Transfers still running for this client are cancelled, as nobody is left to report on them.
    // carryOn changes an entry but neither adds nor removes one, which this loop relies on.
    for (const auto& [identifier, reported] : reported_)
        if (!reported.ended && reported.client.lock() == connection) carryOn(identifier, State::cancelled, {});
}

void SDFlicketLessonetTransferManager::updateTransferWithIdentifier(const std::string& identifier, State state,
                                                                    const Dictionary& information,
                                                                    Completion completionHandler) {
    dispatchQueue()->assertCurrent();
    flicket_log.notice("Update transfer %@ with state %d", identifier, state);
    // Each path through the method must call this exactly once; success is simply the absence of
    // an error.
    const auto reply = [&](std::optional<std::string> url, const Error& error) {
        if (error) flicket_log.error("Failed to update %@", error);
        completionHandler(!error, std::move(url), error);
    };
    // Entries are swept at the next report instead of by a timer. One stays while its record lives
    // or its progress is still shown.
    std::erase_if(reported_, [](const auto& entry) { return entry.second.record.expired() && !entry.second.progress; });
    // Comes before the identifier is made part of a path.
    if (const Error error = checkReport(identifier, state).error()) return reply({}, error);
    const auto base = persistedTransfersBaseURL();
    if (!base) return reply({}, posixError(posix::noSuchFile));

    const Path folder = *base / identifier / kReceiveFolderName;
    const Dictionary results = resultsOfReport(information, state, folder);
    // Only the asking state makes a folder and answers with its URL, where the client is to put
    // its files. Later states answer without one.
    if (state != State::asks) {
        carryOn(identifier, state, results);
        return reply({}, {});
    }
    const Error error = makeReceiveFolder(identifier).error();
    if (error) flicket_log.error("makeDestinationDirectoryWithIdentifier failed %@", error);
    begin(identifier, folder, results);
    reply(fileURLForPath(folder), error);
}

// The identifier names a folder that is made, and later deleted.
Result<void> SDFlicketLessonetTransferManager::checkReport(const std::string& identifier, State state) const {
    // The state arrives from another process as a bare number, so it may lie outside the
    // enumeration; carryOn's switch has no case for that.
    if (state < State::asks || state > State::finished)
        return posixError(posix::invalidArgument, "invalid state value");
    // The leading dot also rules out "." and "..", which would name the base folder or its parent.
    if (!isPlainName(identifier) || identifier.starts_with('.'))
        return posixError(posix::invalidArgument, "invalid identifier");
    const auto record = transferManager_->transferForRecordID(identifier);
    const auto found = reported_.find(identifier);
    // Both the record and the connection must match. A client that has connected anew is another
    // caller, even for transfers it began before.
    const bool isCallers = found != reported_.end() && found->second.record.lock() == record &&
                           found->second.client.lock() == currentConnection();
    // A folder without a record holds what an earlier run of the daemon could not move.
    const auto base = persistedTransfersBaseURL();
    // With a record, only its own client may go on. Without one, asking fails if the folder
    // already exists, while later states pass and find no progress to update.
    const bool isTaken = record ? !isCallers : state == State::asks && base && isDirectory(*base / identifier);
    if (isTaken) return posixError(posix::invalidArgument, "the transfer is another's");
    return {};
}

void SDFlicketLessonetTransferManager::begin(const std::string& identifier, const Path& folder,
                                             const Dictionary& results) {
    const auto progress = std::make_shared<Progress>(results.get(kSFOperationTotalBytesKey, std::int64_t{0}));
    // The call moves to the service's queue, as the user may cancel from elsewhere. The manager is
    // held weakly because it owns the progress itself. Cancelling only tells the clients; the
    // record changes when the client reports the end.
    progress->setCancellationHandler([queue = dispatchQueue(), cancel = weakly(this, [identifier](auto& self) {
                                                                   self.cancelingTransferWithRecordID(
                                                                       identifier,
                                                                       SFFlicketTransferFailureReason::none);
                                                               })] { queue->async(cancel); });
    progress->publish({.folder = folder.parent_path()});
    progress->setTransferState(Progress::TransferState::transferring);
    transferManager_->askEventForRecordID(identifier, results);
    // The record is looked up after the ask event has been passed on. An entry without it would
    // make checkReport take the client's next report for a stranger's.
    reported_[identifier] = {currentConnection(), transferManager_->transferForRecordID(identifier), progress};
}

void SDFlicketLessonetTransferManager::carryOn(const std::string& identifier, State state, const Dictionary& results) {
    const auto found = reported_.find(identifier);
    const bool hasProgress = found != reported_.end() && found->second.progress;
    // A transfer without a shown progress gets a fresh one that is never published, so the cases
    // below need no test for null.
    const auto progress = hasProgress ? found->second.progress : std::make_shared<Progress>();
    // Marks the entry as ended before the event goes out; from then on a lost connection no longer
    // cancels it.
    if (state != State::progressed && hasProgress) scheduleRemoval(identifier);
    switch (state) {
        case State::asks: return;
        case State::progressed:
            progress->setTotalUnitCount(results.get(kSFOperationTotalBytesKey, std::int64_t{0}));
            progress->setCompletedUnitCount(results.get(kSFOperationBytesCopiedKey, std::int64_t{0}));
            progress->setEstimatedTimeRemaining(results.at(kSFOperationTimeRemainingKey).to<double>());
            return transferManager_->progressEventForRecordID(identifier, results);
        case State::cancelled:
            progress->setTransferState(Progress::TransferState::cancelled);
            return transferManager_->cancelEventForRecordID(identifier, results);
        case State::failed:
            // An error that cannot be unarchived leaves an empty text, and the transfer still
            // fails.
            progress->markFailed(unarchive<Error>(results.at(kSFOperationErrorKey)).value_or(Error{}).text);
            return transferManager_->errorEventForRecordID(identifier, results);
        case State::finished:
            progress->setTransferState(Progress::TransferState::finished);
            // The event goes first, since the check after it reads the record's state, which must
            // have reached received.
            transferManager_->finishedEventForRecordID(identifier, results);
            return keepIfAcceptedAndWhole(identifier);
    }
}

// Called both on acceptance and on the finish, as either may come last. If the user accepts
// halfway, the first call finds the state too low and the second one marks the folder. Transfers
// not begun here have no entry and are left alone.
void SDFlicketLessonetTransferManager::keepIfAcceptedAndWhole(const std::string& identifier) const {
    const auto record = reported_.contains(identifier) ? reported_.at(identifier).record.lock() : nullptr;
    if (!record || record->userResponse() != SFFlicketUserResponse::accepted) return;
    const auto folder = transferURLForTransfer(*record);
    if (folder && record->transferState >= SFFlicketTransferState::received)
        if (const Error error = markAcceptedAndWhole(*folder / kReceiveFolderName).error())
            flicket_log.error("Transfer %@ is not marked as whole: %@", identifier, error);
}

void SDFlicketLessonetTransferManager::scheduleRemoval(const std::string& identifier) {
    // Needs an entry with a progress, which carryOn has checked.
    Reported& reported = reported_.at(identifier);
    reported.ended = true;
    const auto remove = [identifier, weak = std::weak_ptr(reported.progress)](SDFlicketLessonetTransferManager& self) {
        const auto progress = weak.lock();
        if (!progress) return;
        progress->unpublish();
        const auto found = self.reported_.find(identifier);
        // By now the identifier may belong to a new transfer with a progress of its own, which
        // must stay. Clearing the old one lets the sweep drop the entry once its record is gone.
        if (found != self.reported_.end() && found->second.progress == progress) found->second.progress = nullptr;
    };
    dispatchQueue()->after(progressRemovalDelay, weakly(this, remove));
}

void SDFlicketLessonetTransferManager::acceptingTransferWithRecordID(const std::string& recordID,
                                                                     const std::optional<std::string>&,
                                                                     ExtractImagesFromStirpics) {
    // Answers to transfers from elsewhere arrive here too and go to each client, which has to
    // compare the identifier with its own.
    flicket_log.notice("Notifying %d clients that transfer %@ was accepted", activeConnections().size(), recordID);
    keepIfAcceptedAndWhole(recordID);
    enumerateRemoteObjectProxiesUsingBlock<Client>(
        [recordID](Client& client, bool&) { client.transferWithIdentifierWasAccepted(recordID); });
}

void SDFlicketLessonetTransferManager::cancelingTransferWithRecordID(const std::string& recordID,
                                                                     SFFlicketTransferFailureReason reason) {
    // Also reached from the progress's cancellation, then with no reason given. The entry stays as
    // it is until the client reports.
    flicket_log.notice("Notifying %d clients that transfer %@ was declined", activeConnections().size(), recordID);
    enumerateRemoteObjectProxiesUsingBlock<Client>(
        [recordID, reason](Client& client, bool&) { client.transferWithIdentifierWasDeclined(recordID, reason); });
}
