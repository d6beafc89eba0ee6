/*
 * Receives a transfer over one HTTP connection and reports its course to a delegate as events. The
 * path of each request picks the step: a discover or an ask is taken up only when idle, an upload
 * only once an ask has begun. An ask first gets a folder and then has its body read; an upload is
 * unpacked by a zipper, whose events come back through fileZipper(). state_ decides what may come
 * next, and connection_ is also the sign that the object is still at work, since stop() empties
 * it. Answers can carry a task that runs once they are sent, which is how the delegate hears of an
 * upload's end only after the sender was answered.
 */
#include "Daemon/flicket/receiver/SDFlicketConnection.h"

#include "Daemon/flicket/receiver/ReceiveFolder.h"
#include "Daemon/flicket/receiver/ServedConnections.h"
#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/metrics/FlicketMetrics.h"
#include "Daemon/status/IdleSleep.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/urls/Urls.h"
#include "platform/values/Archive.h"
#include "platform/values/PropertyList.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

constexpr Duration assertionAfterglow = 3s;
// Several blocks, or the threads that decrypt and decode would take turns at every one.
constexpr std::size_t requestBufferSize = 1 << 20;

// A path "/Ask" gives "Ask". Without the leading slash, or with nothing behind it, the result is
// empty, and didReceiveRequest() answers that as malformed.
std::string operationOf(const HttpServerRequest& request) {
    const std::string path = request.path();
    return path.starts_with('/') ? path.substr(1) : "";
}

// Holds the device awake until it is cancelled, and for a moment more.
Subscription keepAwake(const std::shared_ptr<Queue>& queue) {
    const PowerAssertionID assertion = preventIdleSleepAssertion("Flicket");
    if (!assertion) return {};
    // Everything needed is captured by value, because the release comes three seconds after the
    // cancel, when the connection object may be gone.
    return Subscription([queue, assertion, assertions = PowerAssertions::current()] {
        flicket_log.notice("Power assertion released");
        queue->after(assertionAfterglow, [assertions, assertion] { assertions->release(assertion); });
    });
}

std::optional<std::string> headerValue(const HttpServerRequest& request, std::string_view name) {
    const auto value = request.headers.find(name);
    if (!value) flicket_log.notice("SDFlicketConnection::_HTTPServerRequestCopyProperty returned NULL");
    return value ? percentUnescaped(*value) : std::nullopt;
}

// A negative total is none; one beyond all numbers is as large as can be.
std::optional<std::int64_t> parseTotal(std::string_view text) {
    // Only digits pass, so "-5", "+5" and "1 000" give none, just as an empty text does.
    if (text.empty() || text.find_first_not_of("0123456789") != text.npos) return {};
    // With nothing but digits left, parsing can fail only by overflow: "99999999999999999999"
    // becomes INT64_MAX, and is then too large for the check of free space rather than unknown to
    // it.
    return parseNumber<std::int64_t>(text).value_or(INT64_MAX);
}

}  // namespace

// An upload that does not come in time ends the transfer the same way as an error of the
// connection. No handlers are hooked here, because shared_from_this() does not work before a
// shared_ptr owns the object; start() does that.
SDFlicketConnection::SDFlicketConnection(std::shared_ptr<HttpServerConnection> connection)
    : queue_(Program::current().mainQueue),
      monitor_(SDStatusMonitor::sharedMonitor()),
      connection_(std::move(connection)),
      uploadLimit_(queue_, [this] { didReceiveError(posixError(posix::timedOut)); }) {}

void SDFlicketConnection::start() {
    queue_->assertCurrent();
    idleSleepAssertion_ = keepAwake(queue_);
    setFlicketConnection(connection_, std::static_pointer_cast<SDFlicketConnection>(shared_from_this()));

    // The handlers capture a bare this, so they may run only through this wrapper: it holds the
    // object weakly and looks at connection_ first. An event that was already queued when stop()
    // ran is dropped that way.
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
    untilStop_.push_back(NotificationCenter::current()->observeOn(
        queue_, kStatusWirelessPowerChanged, untilStop([this](const Notification&) { wirelessPowerChanged(); })));
    untilStop_.push_back(NotificationCenter::current()->observeOn(
        queue_, kStatusDiscoverableModeChanged, untilStop([this](const Notification&) { discoverableModeChanged(); })));
    untilStop_.push_back(Program::current().atExit(queue_, [this] { daemonEnds(); }));
}

// Nobody is left then to clean up after an accepted transfer.
void SDFlicketConnection::daemonEnds() {
    if (incoming_) incoming_->removeUnlessKept();
    stop();
}

void SDFlicketConnection::schedule() {
    if (connection_) connection_->schedule();
}

// Only remembered here. The items are still received into the receive folder, and
// didSendUploadResponse() moves them on after the upload was answered.
void SDFlicketConnection::setDestination(const std::string& url) { chosenDestination_ = pathOfFileURL(url); }

// True says only that the acceptance was queued. It is handled in a later turn of the queue, and
// not at all if the object has gone by then.
bool SDFlicketConnection::accept() {
    queue_->async(weakly(this, [](SDFlicketConnection& self) { self.handleAcceptance(); }));
    return true;
}

void SDFlicketConnection::stop() {
    // Emptying connection_ first makes a second call do nothing, and silences the handlers hooked
    // by start() while the rest is taken down. The local pointer keeps the connection alive for
    // the refusals below.
    const auto connection = std::exchange(connection_, nullptr);
    if (!connection) return;

    // Nothing may follow the refusal: a pipelined upload can have its 200 waiting behind it.
    if (askRequest_) connection->respond(askRequest_, kFlicketStatusDeclined, {}, {}, Then::end);
    if (discoverRequest_)
        connection->respond(discoverRequest_, kFlicketStatusDeclined,
                            {{std::string(kHTTPHeaderConnection), std::string(kHTTPClose)}});
    discoverRequest_ = askRequest_ = uploadRequest_ = nullptr;
    // Tasks that waited for an answer to be sent will not run any more. Whoever stops a transfer
    // must therefore report its end himself, as didCloseConnection() and wirelessPowerChanged()
    // do. The refusals above go past respond() and have no such task.
    whenSent_.clear();
    undecoded_.clear();
    removeFlicketConnection(*connection);
    flicket_log.notice("Invalidated Flicket connection %p", connection.get());
    connection->invalidate();

    // Stopped but not reset, since didCloseConnection() still asks it afterwards whether the items
    // are kept.
    if (incoming_) incoming_->stop();
    untilStop_.clear();
    claims_.clear();
    uploadLimit_.cancel();
    idleSleepAssertion_.cancel();
}

// Takes one request and either starts its step or answers it with a bad request. That answer also
// ends the transfer as a whole: once it is sent, silentlyCancelRequest() tells the delegate.
void SDFlicketConnection::didReceiveRequest(const Request& request) {
    const std::string operation = operationOf(*request);
    const auto malformed = [&](const char* reason) {
        flicket_log.error("SDFlicketConnection::didReceiveRequest %{public}s", reason);
        enqueueResponse(request, kFlicketStatusBadRequest, [this] { silentlyCancelRequest(); });
    };
    if (request->method != kHTTPRequestPOST) return malformed("unknown method");
    if (operation.empty()) return malformed("operation is NULL");

    if (operation == kFlicketOperationDiscover) {
        if (state_ != State::idle) return enqueueBadResponseForRequest(request);
        state_ = State::discovering;
        flicket_log.notice("Flicket received discovery request");
        readRequestBody(discoverRequest_ = request);
    } else if (operation == kFlicketOperationAsk) {
        if (state_ != State::idle) return enqueueBadResponseForRequest(request);
        state_ = State::reading;
        monitor_->flicketTransactionBegin();
        // The end of the transaction hangs on untilStop_, so that it comes with stop(), however
        // the transfer ends, and not with the answer to the ask.
        untilStop_.emplace_back([monitor = monitor_] { monitor->flicketTransactionEnd(); });
        flicket_log.notice("Flicket received ask request");
        askRequest_ = request;
        makeFolderAndReadQuestion();
    } else if (operation == kFlicketOperationUpload) {
        if (state_ < State::reading || uploadRequest_) return enqueueBadResponseForRequest(request);
        uploadRequest_ = request;
        uploadLimit_.cancel();
        // While the question is still being read, the upload merely waits in uploadRequest_. In a
        // later state it is received at once, even before the user has answered, and
        // receiveUpload() turns it away if the transfer was refused.
        if (state_ != State::reading) receiveUpload();
    } else {
        malformed("unknown operation");
    }
}

// Goes to the folder queue and back, and reads the body only then. So incoming_ is set before the
// state can leave reading, and the code for later states may use it without looking.
void SDFlicketConnection::makeFolderAndReadQuestion() {
    const std::weak_ptr asked = std::static_pointer_cast<SDFlicketConnection>(shared_from_this());
    withReceiveFolders([asked, sessionID = sessionID_, queue = queue_] {
        queue->async([asked, folder = makeDestinationDirectory(sessionID)] {
            const auto self = asked.lock();
            // The connection may have ended while the folder was being made. A temporary
            // IncomingItems then takes the folder and is stopped at once, as stop() would have
            // done with incoming_.
            if (!self || !self->connection_) return IncomingItems(folder).stop();
            // Set even when no folder could be made. The question is still read, and
            // receiveUpload() fails the upload by asking haveFolder().
            self->incoming_.emplace(folder);
            self->readRequestBody(self->askRequest_);
        });
    });
}

void SDFlicketConnection::enqueueBadResponseForRequest(const Request& request) {
    // The order of the cases matters, as the first that fits names the reason. Idle gets to the
    // last one, with an upload that no ask came before.
    flicket_log.error("SDFlicketConnection::didReceiveRequest %{public}s",
                      state_ == State::discovering ? "Discover already in progress"
                      : uploadRequest_             ? "Upload already in progress"
                      : state_ != State::idle      ? "Ask already in progress"
                                                   : "askRequest NULL userAccepted false");
    enqueueResponse(request, kFlicketStatusBadRequest, [this] { silentlyCancelRequest(); });
}

void SDFlicketConnection::respond(const Request& request, int code, Task whenSent, HttpHeaders headers, Bytes body,
                                  Then then) {
    // The task is stored before the answer is handed over, so that didSendResponse() finds it
    // however soon the answer is sent. There is one task for each request, and a later one
    // replaces it. connection_ must still be set.
    whenSent_[request] = std::move(whenSent);
    connection_->respond(request, code, std::move(headers), std::move(body), then);
}

void SDFlicketConnection::enqueueResponse(const Request& request, int code, Task whenSent, Bytes body) {
    HttpHeaders headers{{std::string(kHTTPHeaderConnection), std::string(kHTTPClose)}};
    // Whoever wants the sender to learn the reason has to set transfer_.error before calling this,
    // as failUpload() does. The text is percent-escaped because a header cannot carry every
    // character.
    if (saysWhyItFailed(transfer_.error))
        headers.add(std::string(kSFOperationErrorKey), percentEscaped(transfer_.error.text));
    respond(request, code, std::move(whenSent), std::move(headers), std::move(body));
}

// Unlike enqueueResponse() this does not ask for the connection to be closed, so further requests
// can follow on it. A message that cannot be written is logged, and the answer then goes out with
// an empty body and no content type.
void SDFlicketConnection::sendMessage(const Request& request, const Dictionary& message, Task whenSent,
                                      HttpHeaders headers) {
    const bool xml = monitor_->enableXML();
    auto body = plist::write(message, xml ? plist::Format::xml : plist::Format::binary);
    if (body)
        headers.add(std::string(kHTTPHeaderContentType), std::string(xml ? kHTTPMimeTypeXML : kHTTPMimeTypeBinary));
    else
        flicket_log.error("SDFlicketConnection::PropertyListCreateData failed %@", body.error());
    respond(request, kFlicketStatusOK, std::move(whenSent), std::move(headers), std::move(body).valueOr({}));
}

void SDFlicketConnection::didSendResponse(const Request& request, int code) {
    // This interim answer belongs to the same request as the final one, and must not use up the
    // final one's task.
    if (code == kFlicketStatusContinue) return;
    // Taken out of the map before it runs: the task runs once at most, and may itself change or
    // clear whenSent_, for example through stop().
    if (const auto answered = whenSent_.extract(request)) answered.mapped()();
}

// The connection's end follows. A transfer that the user sees is ended by that, which tells the user.
void SDFlicketConnection::didFailToSendResponse() {
    // An error recorded by failUpload() was to be reported once its answer had been sent. That
    // task will not run now, so the report is made here.
    if (transfer_.error)
        notifyClientOfError();
    else if (state_ < State::shown)
        silentlyCancelRequest();
}

void SDFlicketConnection::didReceiveError(const Error& error) {
    logFlicketInterfaceFailure(disableZPLK());
    flicket_log.error("SDFlicketConnection::didReceiveError %@", error);
    // With the items complete, a late error of the connection no longer changes the outcome.
    if (state_ == State::finishing || (incoming_ && incoming_->areKept())) return;
    // Only a transfer whose sender is known is reported with its real error. Before that the
    // delegate gets a plain cancellation.
    if (transfer_.hasSenderInformation()) {
        transfer_.error = error;
        return notifyClientOfError();
    }
    flicket_log.notice("SDFlicketConnection::didReceiveError suppressed");
    silentlyCancelRequest();
}

void SDFlicketConnection::didCloseConnection() {
    const std::string sender = transfer_.senderComputerName.value_or("");
    // The items are just being moved to the chosen folder, and finishWithItems() will report the
    // end.
    if (state_ == State::finishing)
        return flicket_log.notice("Connection from %@ closed but transfer is finished", sender);
    stop();
    // stop() has dropped the task that waited for the upload's answer, so a transfer whose items
    // are kept is finished from here instead of being reported as cancelled.
    if (incoming_ && incoming_->areKept()) return didSendUploadResponse();
    if (!transfer_.hasSenderInformation()) {
        flicket_log.notice("Connection closed (cancel suppressed)");
        return silentlyCancelRequest();
    }
    flicket_log.notice("Connection from %@ closed", sender);
    notifyClientForEvent(kSFOperationEventCancelled);
}

// A transfer of links alone, with a file count of 0, has everything as soon as it is accepted. One
// with three files has it only when incoming_ can name their URLs.
void SDFlicketConnection::wirelessPowerChanged() {
    // With everything here the last answer is on its way, and the sender will report success.
    const bool hasEverything = state_ >= State::accepted && (transfer_.fileCount() == 0 || !incoming_->urls().empty());
    if (monitor_->wirelessEnabled() || hasEverything) return;
    // Stopping comes first, so that no task of a pending answer can report another end before this
    // error does.
    stop();
    transfer_.error = sharingOperationError(kSFOperationErrorWirelessDisabled);
    notifyClientOfError();
}

// A connection may outlive the mode under which it was opened, and gains nothing by that. Answers whether anybody may
// still ask.
bool SDFlicketConnection::followDiscoverableMode() {
    const std::string mode = monitor_->discoverableMode();
    // Only ever switched on: a connection that has seen the contacts-only mode keeps to it, even
    // if the mode changes to everyone later.
    contactsOnly_ |= mode == kSFOperationDiscoverableModeContactsOnly;
    return mode == kSFOperationDiscoverableModeContactsOnly || mode == kSFOperationDiscoverableModeEveryone;
}

void SDFlicketConnection::discoverableModeChanged() {
    if (!monitor_->wirelessEnabled()) return;  // that ends it with an error of its own
    // Under contacts-only, the question stands only if the sender's email is known.
    if (!followDiscoverableMode() || (contactsOnly_ && !transfer_.senderEmail)) dropUnansweredQuestion();
}

void SDFlicketConnection::notifyClientForEvent(SFOperationEvent event) {
    // After a terminal event nothing more is reported, so a connection that closes behind an error
    // adds no second end. lastEvent_ is set before the delegate is called, so that an event raised
    // from within that call meets the new value already.
    if (!hasDelegate() || SFOperationEventIsTerminal(lastEvent_)) return;
    lastEvent_ = event;
    if (event == kSFOperationEventFinished) logSuccess();
    notifyDelegate(event, transfer_.properties());
}

void SDFlicketConnection::logSuccess() const {
    const double seconds = startTime_ ? toSeconds(queue_->engine.now() - *startTime_) : 0;
    // 6,000,000 bytes in 3 seconds give a rate of 2,000,000. Without a start time, or with no time
    // passed, the rate is 0 and nothing is divided by zero; an unknown total counts as 0 bytes.
    const double rate = seconds > 0 ? static_cast<double>(transfer_.totalBytes.value_or(0)) / seconds : 0;
    logFileTransferSucceeded(transfer_.bundleID, transfer_.senderModelName, TransferSide::receiver,
                             monitor_->legacyModeEnabled(), rate);
    logFilesTransferredCount(TransferSide::receiver, static_cast<std::int32_t>(transfer_.itemCount()));
}

void SDFlicketConnection::notifyClientOfError() {
    if (!hasDelegate() || SFOperationEventIsTerminal(lastEvent_)) return;
    flicket_log.error("SDFlicketConnection %@", transfer_.error);
    // The delegate gets the error translated into a sharing error, through transfer_.properties(),
    // while the failure metric below needs the original cause.
    const Error cause = std::exchange(transfer_.error, asSharingOperationError(transfer_.error));
    lastEvent_ = kSFOperationEventErrorOccurred;
    if (state_ != State::discovering)
        logFileTransferFailed(transfer_.bundleID, transfer_.senderModelName, TransferSide::receiver, cause,
                              monitor_->legacyModeEnabled());
    notifyDelegate(kSFOperationEventErrorOccurred, transfer_.properties());
}

// The delegate learns only that the operation was cancelled: no properties of the transfer go
// along, and no failure is counted. Setting lastEvent_ also mutes the later reports of the other
// two notify methods.
void SDFlicketConnection::silentlyCancelRequest() {
    lastEvent_ = kSFOperationEventErrorOccurred;
    notifyDelegate(kSFOperationEventErrorOccurred, {{kSFOperationErrorKey, archive(posixError(posix::cancelled))}});
}

void SDFlicketConnection::receiveUpload() {
    if (state_ == State::refused) {
        flicket_log.error("SDFlicketConnection::didReceiveRequest askRequest NULL userAccepted false");
        return sendUploadResponse(kFlicketStatusBadRequest, [this] { silentlyCancelRequest(); });
    }
    flicket_log.notice("Flicket received upload request");
    if (auto type = headerValue(*uploadRequest_, kHTTPHeaderContentType)) transfer_.contentType = std::move(type);
    // A total that is missing or not a plain number leaves the value in transfer_ as it was.
    if (const auto total = parseTotal(headerValue(*uploadRequest_, kSFOperationTotalBytesKey).value_or("")))
        transfer_.totalBytes = total;
    if (!incoming_->haveFolder()) {
        flicket_log.error("SDFlicketConnection::startReceivingFile destination is nil");
        return failUpload(posixError(posix::invalidArgument), kFlicketStatusFailed);
    }
    if (!incoming_->thereIsEnoughFreeSpace(transfer_.totalBytes)) return refuseUploadForSpace();
    // Comes after all checks, because a sender that waits for it sends the body only then, and a
    // refused one can spare itself the upload.
    if (uploadRequest_->headers.expectsContinue()) connection_->respond(uploadRequest_, kFlicketStatusContinue);
    startReceivingFile();
}

void SDFlicketConnection::refuseUploadForSpace() {
    flicket_log.error("SDFlicketConnection::kSFOperationErrorNotEnoughSpace");
    const Error error = sharingOperationError(kSFOperationErrorNotEnoughSpace);
    // A sender that did not wait for Continue may be sending the body already and gets the plain
    // storage status. One that waits has its expectation refused instead.
    if (!uploadRequest_->headers.expectsContinue()) return failUpload(error, kFlicketStatusInsufficientStorage);
    failUpload(error, kFlicketStatusExpectationFailed, monitor_->enableBugs() ? Bytes{} : Bytes{0});
}

// Runs only after the question was read, since it needs the person in transfer_. The zipper is set
// up completely, delegate included, before incoming_ starts it; an unknown total is handed over as
// 0.
void SDFlicketConnection::startReceivingFile() {
    const auto zipper = std::make_shared<SDFlicketFileZipper>(claimant());
    zipper->senderName = transfer_.person->displayName;
    zipper->shouldExtractImagesFromStirpics = shouldExtractImagesFromStirpics_;
    zipper->setPlaceholderFiles(transfer_.files.value_or(Array{}));
    zipper->totalBytes = transfer_.totalBytes.value_or(0);
    zipper->compressionType = compressionTypeForContentType(transfer_.contentType.value_or(""));
    zipper->setReadStream(uploadRequest_->body);
    zipper->delegate = std::static_pointer_cast<SDFlicketConnection>(shared_from_this());
    incoming_->startReceivingFile(zipper);
}

// The type of the property depends on the event and is not checked: a dictionary for progress, an
// array of URLs at the end, an archived error for a failure.
void SDFlicketConnection::fileZipper(SDFlicketFileZipper& zipper, SFOperationEvent event, const Value& property) {
    if (event == kSFOperationEventProgress) {
        transfer_.progress = *property.as<Dictionary>();
        // Progress is stored in any case, but reported only once startTime_ is set. An upload that
        // runs ahead of the user's answer thus stays quiet.
        if (startTime_) notifyClientForEvent(kSFOperationEventProgress);
    } else if (event == kSFOperationEventFinished) {
        if (zipper.leftOut().count > 0) transfer_.leftOut = zipper.leftOut();
        // Before the sender can hear of success, which is when both the "Ask" and the "Upload" are answered.
        const Error error = incoming_->arrived(*property.as<Array>()).error();
        if (error) return failUpload(error, kFlicketStatusFailed);
        // HTTP answers pipelined requests in their order, so with the ask still open this one
        // waits behind it, and didSendUploadResponse() does not run before both have gone out.
        sendUploadResponse(kFlicketStatusOK, [this] { didSendUploadResponse(); });
    } else if (event == kSFOperationEventErrorOccurred) {
        const Error error = *unarchive<Error>(property);
        if (!askRequest_ || !zipper.exceededAllowance())
            return failUpload(error,
                              isNotEnoughSpace(error) ? kFlicketStatusInsufficientStorage : kFlicketStatusFailed);
        // An answer would wait behind the "Ask" for a user who may never come.
        transfer_.error = error;
        notifyClientOfError();
    }
}

// The items have gone to the receive folder in any case, since an upload may begin before the user has chosen another.
void SDFlicketConnection::didSendUploadResponse() {
    if (!chosenDestination_) return finishWithItems(incoming_->urls());
    // Set before the move begins, so that an error or a close of the connection meanwhile does not
    // turn the finished transfer into a failed one.
    state_ = State::finishing;
    const auto finish = weakly(this, [](SDFlicketConnection& self, const Array& urls) { self.finishWithItems(urls); });
    // The move may take long and runs off the queue, with copies of all it needs. The result
    // returns to the queue; if the object has gone by then, the items are moved all the same and
    // only the report is dropped.
    Program::current().background([finish, queue = queue_, urls = incoming_->urls(), folder = *chosenDestination_] {
        queue->async(std::bind(finish, moveReceivedItems(urls, folder)));
    });
}

void SDFlicketConnection::finishWithItems(const Array& urls) {
    if (!transfer_.items) transfer_.items.emplace();
    // Appended, so that items the transfer already holds stay in front of the received files.
    transfer_.items->insert(transfer_.items->end(), urls.begin(), urls.end());
    notifyClientForEvent(kSFOperationEventFinished);
}

void SDFlicketConnection::sendUploadResponse(int code, Task whenSent, Bytes body) {
    enqueueResponse(uploadRequest_, code, std::move(whenSent), std::move(body));
    // No more data is awaited. The assertion's three further seconds leave time for the answer to
    // go out.
    idleSleepAssertion_.cancel();
}

// The error is set first, because enqueueResponse() puts its text into the answer. The delegate
// hears of it after the answer was sent, or through didFailToSendResponse() if it could not be.
void SDFlicketConnection::failUpload(const Error& error, int code, Bytes body) {
    transfer_.error = error;
    sendUploadResponse(
        code, [this] { notifyClientOfError(); }, std::move(body));
}
