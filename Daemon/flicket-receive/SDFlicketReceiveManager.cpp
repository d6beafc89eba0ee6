/*
 * Ties each receiver operation to the transfer record with the same identifier. make() opens the
 * observer service and takes up transfers kept from an earlier run; start() then opens the
 * listener and the other sources. A new request is held in a map under its object key, its events
 * go to the transfer manager with that key as record ID, and the user's answer finds the operation
 * by it again. An operation leaves the map when it finishes, fails, is cancelled or is declined,
 * after which an answer finds nothing to act on.
 */
#include "Daemon/flicket-receive/SDFlicketReceiveManager.h"

#include "Daemon/status/SDStatusMonitor.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Archive.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::int64_t userCancelledStatus = -128;

// A cancellation can come as a POSIX error or as an OS status, so both are compared with their
// domain. For such an end operationFailed() drops the operation but leaves the record as it was,
// for example still waiting for an answer.
bool isQuietEnd(const Error& error) {
    return error.is(posix::domain, posix::cancelled) || error.is(osStatusDomain, userCancelledStatus);
}

// Asked at every start(), so a change of either setting counts from the next start on.
bool allowsFakeTransfers() {
    return SDStatusMonitor::sharedMonitor()->enableDebugMode() && Facts().get(facts::internalBuild);
}

}  // namespace

SDFlicketReceiveManager::SDFlicketReceiveManager(OtherSources sources, std::vector<HandlerRow> handlers)
    : sources_(std::move(sources)), transferManager_(std::make_shared<SDFlicketTransferManager>(std::move(handlers))) {}

// A delegate is held weakly and needs a finished shared_ptr, which a constructor cannot give;
// hence this function. The delegate is set before the kept transfers are taken up, so that their
// renewed answers have someone to go to.
std::shared_ptr<SDFlicketReceiveManager> SDFlicketReceiveManager::make(OtherSources sources,
                                                                       std::vector<HandlerRow> handlers) {
    const std::shared_ptr<SDFlicketReceiveManager> manager(
        new SDFlicketReceiveManager(std::move(sources), std::move(handlers)));
    manager->transferManager_->delegate = manager;
    manager->transferManager_->activateService();
    manager->transferManager_->finishPersistedTransfers();
    return manager;
}

// The observer service stays open across stop() and start(), and closes only here.
SDFlicketReceiveManager::~SDFlicketReceiveManager() { transferManager_->invalidateService(); }

void SDFlicketReceiveManager::start() {
    SFMainQueue()->assertCurrent();
    // The listener doubles as the mark of running. A second start() returns here and does not
    // start the sources twice.
    if (listener_) return;
    listener_ = std::make_shared<SDFlicketListener>();
    listener_->delegate = weak_from_this();
    listener_->start();
    if (sources_.lessonet) lessonetTransferManager_ = sources_.lessonet(transferManager_);
    if (sources_.fakeTransfers && allowsFakeTransfers()) fakeTransfers_ = sources_.fakeTransfers(transferManager_);
}

void SDFlicketReceiveManager::stop() {
    const auto listener = std::exchange(listener_, nullptr);
    if (!listener) return;
    // Taken off before stop(), so that nothing the listener reports while it stops comes back
    // here. Operations in the map are left alone and go on.
    listener->delegate.reset();
    listener->stop();
    lessonetTransferManager_.cancel();
    fakeTransfers_.cancel();
}

std::string SDFlicketReceiveManager::description() const { return listener_ ? listener_->description() + "\n" : ""; }

void SDFlicketReceiveManager::didReceiveNewRequest(SDFlicketListener&, std::shared_ptr<SDNetworkOperation> operation) {
    flicket_log.info("New request with transferIdentifier %{public}@", operation->objectKey);
    // In the map before resume(), so that the first event already finds its operation there.
    transferIdentifierToNetworkOperation_[operation->objectKey] = operation;
    operation->delegate = weak_from_this();
    operation->resume();
}

void SDFlicketReceiveManager::didReceiveError(SDFlicketListener&, const Error& error) {
    flicket_log.error("SDFlicketListener didReceiveError %@", error);
}

void SDFlicketReceiveManager::networkOperation(SDNetworkOperation& operation, SFOperationEvent event,
                                               const Dictionary& results) {
    const std::string recordID = operation.objectKey;  // a copy: the operation may go
    const std::string_view name = SFOperationEventToString(event);
    // Progress and errors write log lines of their own, progress only at debug level, so they turn
    // off before the common line.
    if (event == kSFOperationEventProgress) return operationProgressed(recordID, results);
    if (event == kSFOperationEventErrorOccurred) return operationFailed(recordID, results);
    flicket_log.info("SDNetworkOperationCallBack (event = %{public}@, transferIdentifier = %{public}@)", name,
                     recordID);

    switch (event) {
        case kSFOperationEventAskUser: return transferManager_->askEventForRecordID(recordID, results);
        case kSFOperationEventCancelled:
            transferManager_->cancelEventForRecordID(recordID, results);
            return endOperation(recordID);
        case kSFOperationEventFinished:
            transferManager_->finishedEventForRecordID(recordID, results);
            // The work is done, so the operation is dropped without the invalidate() of
            // endOperation(). The reference may dangle from here on. The record stays, as the user
            // may not have answered yet.
            transferIdentifierToNetworkOperation_.erase(recordID);
            return;
        case kSFOperationEventStarted:
        case kSFOperationEventPreprocess:
        case kSFOperationEventPostprocess:
        case kSFOperationEventConflict: return;
        default:
            flicket_log.error("SDNetworkOperationDelegate UNHANDLED EVENT %{public}@ [%d] %@", name, event, results);
    }
}

void SDFlicketReceiveManager::operationProgressed(const std::string& recordID, const Dictionary& results) {
    // The fraction is for the log only, and a missing or zero total gives 0 instead of a division
    // by zero. With 2 of 8 bytes it is 0.25. The transfer manager gets the results as they came.
    const double total = results.get(kSFOperationTotalBytesKey, 0.0);
    flicket_log.debug("SDNetworkOperationCallBack (event = %{public}@, recordID = %{public}@, progress = %f)",
                      SFOperationEventToString(kSFOperationEventProgress), recordID,
                      total > 0 ? results.get(kSFOperationBytesCopiedKey, 0.0) / total : 0);
    transferManager_->progressEventForRecordID(recordID, results);
}

void SDFlicketReceiveManager::operationFailed(const std::string& recordID, const Dictionary& results) {
    // An error that cannot be unarchived becomes an empty one. That is no quiet end, so the
    // transfer still fails visibly.
    const Error error = unarchive<Error>(results.at(kSFOperationErrorKey)).value_or(Error{});
    if (!isQuietEnd(error)) {
        flicket_log.error("SDNetworkOperationCallBack (event = %{public}@, recordID = %{public}@ , error = %@)",
                          SFOperationEventToString(kSFOperationEventErrorOccurred), recordID, error);
        transferManager_->errorEventForRecordID(recordID, results);
    }
    endOperation(recordID);
}

void SDFlicketReceiveManager::endOperation(const std::string& recordID) {
    // The entry is taken out before invalidate(), so whatever that call sets off no longer finds
    // the operation, while the extracted entry keeps it alive until the call is over. A second end
    // for the same record does nothing.
    if (const auto entry = transferIdentifierToNetworkOperation_.extract(recordID)) entry.mapped()->invalidate();
}

void SDFlicketReceiveManager::acceptingTransferWithRecordID(const std::string& recordID,
                                                            const std::optional<std::string>& destinationURL,
                                                            ExtractImagesFromStirpics extract) {
    const auto found = transferIdentifierToNetworkOperation_.find(recordID);
    // Transfers of the other sources have no operation here, and neither have those that have
    // already finished.
    if (found == transferIdentifierToNetworkOperation_.end()) return;
    const std::shared_ptr<SDNetworkOperation> operation = found->second;
    // Both properties are set before resume(), so that the operation has them when it goes on.
    // Without a chosen destination the property is left unset.
    if (destinationURL) operation->setProperty(*destinationURL, kSFOperationDestinationURLKey);
    operation->setProperty(extract == ExtractImagesFromStirpics::yes, kSFOperationExtractStirpicImagesKey);
    operation->resume();
}

void SDFlicketReceiveManager::cancelingTransferWithRecordID(const std::string& recordID,
                                                            SFFlicketTransferFailureReason) {
    // Declining a transfer that has already failed or been cancelled comes here too; its operation
    // has left the map by then, and nothing happens.
    endOperation(recordID);
}
