#include "Daemon/flicket/receiver/SDFlicketConnection.h"

#include "Daemon/flicket/receiver/ReceiveFolder.h"
#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/flicket/support/FlicketUtilities.h"
#include "Daemon/metrics/FlicketMetrics.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/urls/Urls.h"
#include "platform/values/Archive.h"
#include "platform/values/PropertyList.h"
#include "vuvidir/Logs.h"

namespace {

constexpr Duration assertionAfterglow = 3s;
// Several blocks, or the threads that decrypt and decode would take turns at every one.
constexpr std::size_t requestBufferSize = 1 << 20;

std::string operationOf(const HttpServerRequest& request) {
    const std::string path = request.path();
    return path.starts_with('/') ? path.substr(1) : "";
}

}  // namespace

SDFlicketConnection::SDFlicketConnection(std::shared_ptr<HttpServerConnection> connection)
    : queue_(Program::current().mainQueue),
      monitor_(SDStatusMonitor::sharedMonitor()),
      powerAssertions_(PowerAssertions::current()),
      connection_(std::move(connection)),
      uploadLimit_(queue_, [this] { didReceiveError(posixError(posix::timedOut)); }) {}

void SDFlicketConnection::start() {
    queue_->assertCurrent();
    powerAssertionID_ = preventIdleSleepAssertion();
    setFlicketConnection(connection_, std::static_pointer_cast<SDFlicketConnection>(shared_from_this()));

    const auto untilStop = [this](auto handler) {
        return weakly(this, [handler](SDFlicketConnection& self, const auto&... arguments) {
            if (self.connection_) handler(arguments...);
        });
    };
    connection_->request = untilStop([this](const Request& request) { didReceiveRequest(request); });
    connection_->sent = untilStop([this](const Request& request, int code) { didSendResponse(request, code); });
    connection_->failed = untilStop([this](const Request&, int) { didFailToSendResponse(); });
    connection_->error = untilStop([this](const Error& error) { didReceiveError(error); });
    connection_->setRequestBufferSize(requestBufferSize);
    wirelessObserver_ = NotificationCenter::current()->observeOn(
        queue_, kStatusWirelessPowerChanged, untilStop([this](const Notification&) { wirelessPowerChanged(); }));
    modeObserver_ = NotificationCenter::current()->observeOn(
        queue_, kStatusDiscoverableModeChanged, untilStop([this](const Notification&) { discoverableModeChanged(); }));
    atExit_ = Program::current().atExit(queue_, [this] { daemonEnds(); });
}

// Nobody is left then to clean up after an accepted transfer.
void SDFlicketConnection::daemonEnds() {
    stop();
    if (destination_ && !itemsAreKept_) removeDestinationDirectory(*destination_);
}

void SDFlicketConnection::schedule() {
    if (connection_) connection_->schedule();
}

void SDFlicketConnection::setDestination(const std::string& url) { chosenDestination_ = pathOfFileURL(url); }

void SDFlicketConnection::setReplyData(const std::optional<Bytes>& data) {
    if (data)
        properties_[kSFOperationReceiverUserReplyDataKey] = *data;
    else
        properties_.erase(kSFOperationReceiverUserReplyDataKey);
}

bool SDFlicketConnection::accept() {
    queue_->async(weakly(this, [](SDFlicketConnection& self) { self.handleAcceptance(); }));
    return true;
}

void SDFlicketConnection::stop() {
    const auto connection = std::exchange(connection_, nullptr);
    if (!connection) return;

    // Nothing may follow the refusal: a pipelined upload can have its 200 waiting behind it.
    if (askRequest_) connection->respond(askRequest_, kFlicketStatusDeclined, {}, {}, Then::end);
    if (discoverRequest_)
        connection->respond(discoverRequest_, kFlicketStatusDeclined,
                            {{std::string(kHTTPHeaderConnection), std::string(kHTTPClose)}});
    discoverRequest_ = askRequest_ = uploadRequest_ = nullptr;
    requestData_.reset();
    undecodedIcons_.clear();
    removeFlicketConnection(connection.get());
    flicket_log.notice("Invalidated Flicket connection %p", connection.get());
    connection->invalidate();

    if (zipper_) {
        zipper_->delegate.reset();
        zipper_->stop();
    }
    // Before the zipper goes, for what it has written counts against the shared allowance until then.
    if (destination_ && askState_ != AskState::accepted) removeDestinationDirectory(*destination_);
    zipper_.reset();

    for (Subscription* held :
         {&wirelessObserver_, &modeObserver_, &atExit_, &queueSuspension_, &connectedEntry_, &transaction_})
        held->cancel();
    claims_.clear();
    uploadLimit_.cancel();
    releaseIdleSleepAssertion();
}

void SDFlicketConnection::didReceiveRequest(const Request& request) {
    const std::string operation = operationOf(*request);
    const auto malformed = [&](const char* reason) {
        flicket_log.error("SDFlicketConnection::didReceiveRequest %{public}s", reason);
        enqueueResponse(request, kFlicketStatusBadRequest);
    };
    if (request->method != kHTTPRequestPOST) return malformed("unknown method");
    if (operation.empty()) return malformed("operation is NULL");

    const bool isFirst = !discover_ && askState_ == AskState::none;
    if (operation == kFlicketOperationDiscover) {
        if (!isFirst) return enqueueBadResponseForRequest(request);
        discover_ = true;
        flicket_log.notice("Flicket received discovery request");
        readRequestBody(discoverRequest_ = request);
    } else if (operation == kFlicketOperationAsk) {
        if (!isFirst) return enqueueBadResponseForRequest(request);
        askState_ = AskState::reading;
        destination_ = makeDestinationDirectory(sessionID_);
        monitor_->flicketTransactionBegin();
        transaction_ = Subscription([monitor = monitor_] { monitor->flicketTransactionEnd(); });
        flicket_log.notice("Flicket received ask request");
        readRequestBody(askRequest_ = request);
    } else if (operation == kFlicketOperationUpload) {
        if (askState_ == AskState::none || std::exchange(upload_, true)) return enqueueBadResponseForRequest(request);
        uploadRequest_ = request;
        uploadLimit_.cancel();
        if (askState_ != AskState::reading) receiveUpload();
    } else {
        malformed("unknown operation");
    }
}

void SDFlicketConnection::enqueueBadResponseForRequest(const Request& request) {
    flicket_log.error("SDFlicketConnection::didReceiveRequest %{public}s", discover_ ? "Discover already in progress"
                                                                           : upload_ ? "Upload already in progress"
                                                                           : askState_ != AskState::none
                                                                               ? "Ask already in progress"
                                                                               : "askRequest NULL userAccepted false");
    enqueueResponse(request, kFlicketStatusBadRequest);
}

void SDFlicketConnection::enqueueResponse(const Request& request, int code, Bytes body) {
    HttpHeaders headers;
    if (code != kFlicketStatusContinue) headers.add(std::string(kHTTPHeaderConnection), std::string(kHTTPClose));
    connection_->respond(request, code, std::move(headers), std::move(body));
}

void SDFlicketConnection::sendMessage(const Request& request, const Dictionary& message, HttpHeaders headers) {
    const bool xml = monitor_->enableXML();
    auto body = plist::write(message, xml ? plist::Format::xml : plist::Format::binary);
    if (body)
        headers.add(std::string(kHTTPHeaderContentType), std::string(xml ? kHTTPMimeTypeXML : kHTTPMimeTypeBinary));
    else
        flicket_log.error("SDFlicketConnection::PropertyListCreateData failed %@", body.error());
    connection_->respond(request, kFlicketStatusOK, std::move(headers), std::move(body).valueOr({}));
}

void SDFlicketConnection::didSendResponse(const Request& request, int code) {
    if (code == kFlicketStatusBadRequest) return silentlyCancelRequest();
    if (properties_.contains(kSFOperationErrorKey)) return notifyClientForEvent(kSFOperationEventErrorOccurred);
    if (discover_) return silentlyCancelRequest();
    if (operationOf(*request) == kFlicketOperationAsk) return didSendAskResponse();
    if (code != kFlicketStatusContinue) didSendUploadResponse();
}

// The connection's end follows. A transfer that the user sees is ended by that, which tells the user.
void SDFlicketConnection::didFailToSendResponse() {
    if (properties_.contains(kSFOperationErrorKey))
        notifyClientForEvent(kSFOperationEventErrorOccurred);
    else if (askState_ < AskState::shown)
        silentlyCancelRequest();
}

void SDFlicketConnection::didReceiveError(const Error& error) {
    logFlicketInterfaceFailure();
    flicket_log.error("SDFlicketConnection::didReceiveError %@", error);
    if (itemsAreKept_) return;
    if (hasSenderInformation()) {
        storeError(error);
        return notifyClientForEvent(kSFOperationEventErrorOccurred);
    }
    flicket_log.notice("SDFlicketConnection::didReceiveError suppressed");
    silentlyCancelRequest();
}

void SDFlicketConnection::didCloseConnection() {
    const std::string sender = properties_.get(kSFOperationSenderComputerNameKey, "");
    if (delayedFinish_) return flicket_log.notice("Connection from %@ closed but transfer is finished", sender);
    stop();
    if (itemsAreKept_) return didSendUploadResponse();
    if (!hasSenderInformation()) {
        flicket_log.notice("Connection closed (cancel suppressed)");
        return silentlyCancelRequest();
    }
    flicket_log.notice("Connection from %@ closed", sender);
    notifyClientForEvent(kSFOperationEventCancelled);
}

void SDFlicketConnection::wirelessPowerChanged() {
    // With everything here the last answer is on its way, and the sender will report success.
    const bool hasEverything =
        askState_ == AskState::accepted && (countOf(kSFOperationFilesKey) == 0 || !receivedItems_.empty());
    if (monitor_->wirelessEnabled() || hasEverything) return;
    stop();
    storeError(sharingOperationError(kSFOperationErrorWirelessDisabled));
    notifyClientForEvent(kSFOperationEventErrorOccurred);
}

// A connection may outlive the mode under which it was opened, and gains nothing by that. Answers whether anybody may
// still ask.
bool SDFlicketConnection::followDiscoverableMode() {
    const std::string mode = monitor_->discoverableMode();
    contactsOnly_ |= mode == kSFOperationDiscoverableModeContactsOnly;
    return mode == kSFOperationDiscoverableModeContactsOnly || mode == kSFOperationDiscoverableModeEveryone;
}

void SDFlicketConnection::discoverableModeChanged() {
    if (!monitor_->wirelessEnabled()) return;  // that ends it with an error of its own
    if (!followDiscoverableMode() || (contactsOnly_ && !properties_.contains(kSFOperationVerifiableIdentityKey)))
        dropUnansweredQuestion();
}

bool SDFlicketConnection::hasSenderInformation() const {
    return properties_.contains(kSFOperationSenderIDKey) && properties_.contains(kSFOperationSenderComputerNameKey);
}

std::size_t SDFlicketConnection::countOf(std::string_view key) const {
    const Array* array = properties_.find<Array>(key);
    return array ? array->size() : 0;
}

void SDFlicketConnection::storeError(const Error& error) { properties_[kSFOperationErrorKey] = archive(error); }

void SDFlicketConnection::notifyClientForEvent(SFOperationEvent event) {
    if (!hasDelegate() || SFOperationEventIsTerminal(lastEvent_)) return;
    lastEvent_ = event;
    if (!discover_) logMetricsForEvent(event);
    if (event == kSFOperationEventErrorOccurred) {
        const Error error = *unarchive<Error>(properties_.at(kSFOperationErrorKey));
        flicket_log.error("SDFlicketConnection %@", error);
        storeError(asSharingOperationError(error));
    }
    notifyDelegate(event, properties_);
}

void SDFlicketConnection::logMetricsForEvent(SFOperationEvent event) const {
    const auto bundleID = properties_.at(kSFOperationBundleIDKey).to<std::string>();
    const auto model = properties_.at(kSFOperationSenderModelNameKey).to<std::string>();
    const bool legacy = monitor_->legacyModeEnabled();
    if (event == kSFOperationEventFinished) {
        const double seconds = startTime_ ? toSeconds(queue_->engine.now() - *startTime_) : 0;
        const double rate = seconds > 0 ? properties_.get(kSFOperationTotalBytesKey, 0.0) / seconds : 0;
        logFileTransferSucceeded(bundleID, model, TransferSide::receiver, legacy, rate);
        logFilesTransferredCount(TransferSide::receiver, countOf(kSFOperationItemsKey));
    } else if (event == kSFOperationEventErrorOccurred) {
        logFileTransferFailed(bundleID, model, TransferSide::receiver,
                              *unarchive<Error>(properties_.at(kSFOperationErrorKey)), legacy);
    }
}

void SDFlicketConnection::silentlyCancelRequest() {
    lastEvent_ = kSFOperationEventErrorOccurred;
    notifyDelegate(kSFOperationEventErrorOccurred, {{kSFOperationErrorKey, archive(posixError(posix::cancelled))}});
}

void SDFlicketConnection::releaseIdleSleepAssertion() {
    const PowerAssertionID assertion = std::exchange(powerAssertionID_, 0);
    if (!assertion) return;
    flicket_log.notice("Power assertion released");
    queue_->after(assertionAfterglow, [assertions = powerAssertions_, assertion] { assertions->release(assertion); });
}
