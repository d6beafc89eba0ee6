// What a client's requests carry, and what it makes of the answers.

#include "Daemon/flicket/peers/FlicketID.h"
#include "Daemon/flicket/sender/ReceiverAnswers.h"
#include "Daemon/flicket/sender/SDFlicketClient.h"
#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/images/ImageHelpers.h"
#include "platform/values/PropertyList.h"
#include "vuvidir/Logs.h"

namespace {

// Turns a status into the error the send ends with; an empty Error means that it may go on. A
// declined request is sorted out by didReceiveResponse() beforehand, because here it would count
// as an unknown status. Two different statuses mean a lack of space: 417 and 507 both end as
// kSFOperationErrorNotEnoughSpace.
Error errorForStatus(std::string_view operation, int status) {
    switch (status) {
        case kFlicketStatusOK: return {};
        // An upload needs no more than the receiver's word, so an answer without content is a
        // success for it. The other operations have to unfold a body, and with nothing to read
        // they end as a bad message.
        case kFlicketStatusNoContent:
            if (operation == kFlicketOperationUpload) return {};
            flicket_log.error("SDFlicketClient::didReceiveResponse no content");
            return posixError(posix::badMessage);
        case kFlicketStatusBadRequest: return posixError(posix::badMessage);
        case kFlicketStatusExpectationFailed:
        case kFlicketStatusInsufficientStorage: return sharingOperationError(kSFOperationErrorNotEnoughSpace);
        case kFlicketStatusFailed: return posixError(posix::brokenPipe);
        default:
            flicket_log.error("SDFlicketClient::didReceiveResponse unknown status code %ld", status);
            return posixError(posix::protocolError);
    }
}

// The icon is decoded and encoded again instead of being passed on as it came. If it is missing,
// or if either step fails, the key stays out of the dictionary and the request goes on without an
// icon.
void addIcon(Dictionary& ask, std::string_view key, const std::optional<Bytes>& icon) {
    const auto image = icon ? createImageWithData(*icon) : std::nullopt;
    if (auto data = image ? copyImageData(*image) : std::nullopt) ask[key] = std::move(*data);
}

}  // namespace

// The operation is one of the protocol's constants, and so outlives the task.
void SDFlicketClient::sendRequest(std::string_view operation) {
    // Both kinds of request meet in one Result, so a property list that cannot be written ends the
    // send here, before anything reaches the network.
    auto request = operation == kFlicketOperationUpload ? uploadRequest() : propertyListRequest(operation);
    if (!request) return fail(request.error());
    request->url = serverURL_.appending(operation);
    // The upload belongs to the receiver that was asked, so it gets no other addresses to turn to.
    if (operation != kFlicketOperationUpload) request->otherAddresses = otherAddresses_;
    // The connection of an "Ask" has to stay open because the upload follows on it. After a probe
    // or an upload nothing more is to come, so those ask for it to be closed.
    if (operation != kFlicketOperationAsk)
        request->headers.add(std::string(kHTTPHeaderConnection), std::string(kHTTPClose));

    // The task holds the client weakly, so a request under way does not keep it alive. The head
    // handler is written out because it has to return an answer even when the client is gone, and
    // that answer is false.
    HttpTaskEvents events{.head =
                              [weak = weak_from_this(), operation](const HttpResponseHead& head) {
                                  const auto self = weak.lock();
                                  return self && self->didReceiveResponse(operation, head);
                              },
                          .data = weakly(this, std::mem_fn(&SDFlicketClient::didReceiveData)),
                          .timing = weakly(this, std::mem_fn(&SDFlicketClient::didFinishCollectingMetrics)),
                          .done = weakly(this, [operation](SDFlicketClient& self, const Error& error) {
                              // A send that has failed, been declined or been stopped has already
                              // told its end. Without this check the task's late completion would
                              // report a second one.
                              if (self.hasEnded()) return;
                              error ? self.didFail(error) : self.didFinishLoading(operation);
                          })};
    // The progress of the "Ask" body is what starts a pipelined archive, so the other operations
    // have no use for it.
    if (operation == kFlicketOperationAsk)
        events.bodySent = weakly(this, std::mem_fn(&SDFlicketClient::didSendAskData));
    session_->send(std::move(*request), std::move(events));
}

// Builds the body of an "Ask" or of a probe, which carries just the validation record. One reading
// of the XML setting picks both the format and the content type, so that the two cannot disagree.
// A failure to write is handed back to sendRequest().
Result<HttpClientRequest> SDFlicketClient::propertyListRequest(std::string_view operation) {
    const bool xml = monitor_->enableXML();
    Bytes body = TRY(plist::write(operation == kFlicketOperationAsk ? askDictionary() : validationRecord(),
                                  xml ? plist::Format::xml : plist::Format::binary));
    return HttpClientRequest{
        .headers = {{std::string(kHTTPHeaderContentType), std::string(xml ? kHTTPMimeTypeXML : kHTTPMimeTypeBinary)}},
        .body = std::move(body)};
}

// The identity is fetched along with the record, so that the handshake proves the account which the record names.
Dictionary SDFlicketClient::validationRecord() {
    identity_ = monitor_->copyMyVelmarIDSecIdentity();
    // Without an identity no record is looked up, since the handshake could not back it. The
    // result is then an empty dictionary, and the request goes out unproven.
    const auto info = identity_ ? monitor_->myVelmarIDValidationRecord() : std::nullopt;
    const Bytes* record = info ? info->find<Bytes>(kVelmarIDAccountValidationRecordData) : nullptr;
    return record ? Dictionary{{kSFOperationSenderRecordDataKey, *record}} : Dictionary();
}

Dictionary SDFlicketClient::askDictionary() {
    // This also renews identity_, so it has to run before the request is sent.
    Dictionary ask = validationRecord();
    ask[kSFOperationItemsKey] = outgoing_->otherStuff();
    ask[kSFOperationSenderModelNameKey] = monitor_->modelName();
    ask[kSFOperationSenderComputerNameKey] = monitor_->someComputerName();
    if (!app.bundleID.empty()) ask[kSFOperationBundleIDKey] = app.bundleID;
    if (const auto identifier = copyFlicketID()) ask[kSFOperationSenderIDKey] = *identifier;
    // These come from the caller's properties and are copied only where present, so a missing one
    // stays absent instead of turning into an empty value.
    for (const auto key : {kSFOperationFilesKey, kSFOperationItemsDescriptionKey, kSFOperationConvertMediaFormatsKey,
                           kSFOperationAnnouncedBytesKey})
        if (properties_.contains(key)) ask[key] = properties_.at(key);
    addIcon(ask, kSFOperationFileIconKey, fileIcon_);
    addIcon(ask, kSFOperationSmallFileIconKey, smallFileIcon_);
    return ask;
}

// Judges the head before any of the body is taken. The buffer is emptied first, so that what an
// earlier attempt left behind cannot mix with this answer. The result says whether the body is
// still wanted: false after a refusal, an error or a stop.
bool SDFlicketClient::didReceiveResponse(std::string_view operation, const HttpResponseHead& head) {
    receiverData_.clear();
    // A refusal is the other person's choice and no fault, so it ends as Cancelled and without an
    // error.
    if (head.status == kFlicketStatusDeclined)
        notifyClientForEvent(kSFOperationEventCancelled);
    else if (const Error error = errorForStatus(operation, head.status))
        fail(error);
    else if (operation == kFlicketOperationAsk)
        logInterfaceUsedForSending(head.remote);
    return !hasEnded();
}

void SDFlicketClient::didReceiveData(const Bytes& data) {
    append(receiverData_, data);
    // A body of exactly the limit passes, and one byte more ends the send. The check runs on each
    // piece as it arrives, so an endless answer is cut off early and not after it has been
    // gathered.
    if (receiverData_.size() > (discover_ ? discoverAnswerSizeMax : kFlicketBodySizeMax))
        fail(posixError(posix::fileTooLarge));
}

void SDFlicketClient::didFinishLoading(std::string_view operation) {
    // The status has already been judged with the head, so the body of an upload's answer is not
    // read.
    if (operation == kFlicketOperationUpload) {
        uploadFinished_ = true;
        return finishIfUploaded();
    }
    // The buffer is moved out and left empty. While the answer is being unfolded, unfolding_ stays
    // set, which keeps finishIfUploaded() from ending the send too soon.
    unfolding_ = (discover_ ? unfoldDiscoverAnswer : unfoldAskAnswer)(
        std::exchange(receiverData_, {}),
        weakly(this, [](SDFlicketClient& self, const Result<Dictionary>& answer) { self.didUnfoldAnswer(answer); }));
}

void SDFlicketClient::didUnfoldAnswer(const Result<Dictionary>& answer) {
    // Has to come first: askWasAccepted() can lead to finishIfUploaded(), which does nothing as
    // long as unfolding_ is set.
    unfolding_.cancel();
    if (hasEnded()) return;
    // An answer that cannot be read goes to the retry and not straight to fail(), since the next
    // one may be good.
    if (!answer) return retryRequestForError(answer.error());
    // The receiver's values are stored before the next event, so that they are there when it is
    // reported.
    for (const auto& [key, value] : *answer) setProperty(value, key);
    discover_ ? notifyClientForEvent(kSFOperationEventFinished) : askWasAccepted();
}

// Goes on from wherever the archive stands. Without files there is nothing to upload; without a
// zipper the archive begins now; a pipelined one is either still being written, and counts as
// started from here, or already whole, and may only have waited for this answer.
void SDFlicketClient::askWasAccepted() {
    notifyClientForEvent(kSFOperationEventPreprocess);
    // Whoever receives the event may stop the send, and then no archive must be begun.
    if (hasEnded()) return;
    if (outgoing_->files().empty())
        finishOperation();
    else if (!zipper_)
        startZipping();
    else if (!zipperFinished_)
        markStarted();
    else
        finishIfUploaded();
}
