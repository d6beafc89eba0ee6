// What a client asks its receiver, and how it streams the files.

#include "Daemon/flicket/peers/FlicketID.h"
#include "Daemon/flicket/sender/SDFlicketClient.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/images/ImageHelpers.h"
#include "platform/queues/Engine.h"
#include "platform/values/Archive.h"

namespace {

void addIcon(Dictionary& ask, std::string_view key, const std::optional<Bytes>& icon) {
    const auto image = icon ? createImageWithData(*icon) : std::nullopt;
    // An absent or unreadable icon leaves no entry behind, so the receiver never gets an empty
    // one.
    if (auto data = image ? copyImageData(*image) : std::nullopt) ask[key] = std::move(*data);
}

}  // namespace

// Both callbacks hold the client weakly, so the link does not keep it alive. The second one
// follows the body on its way out and can start the archive before the first brings the answer.
void SDFlicketClient::ask() {
    link_->post(kFlicketOperationAsk, askDictionary(), weakly(this, std::mem_fn(&SDFlicketClient::askWasAccepted)),
                weakly(this, std::mem_fn(&SDFlicketClient::didSendAskData)));
}

Dictionary SDFlicketClient::askDictionary() {
    // The link supplies the sender's proof, and the remaining entries are added to it.
    Dictionary ask = link_->validationRecord();
    ask[kSFOperationItemsKey] = outgoing_->otherStuff();
    ask[kSFOperationSenderModelNameKey] = monitor_->modelName();
    ask[kSFOperationSenderComputerNameKey] = monitor_->someComputerName();
    if (!app.bundleID.empty()) ask[kSFOperationBundleIDKey] = app.bundleID;
    ask[kSFOperationSenderIDKey] = copyFlicketID();
    for (const auto key : {kSFOperationFilesKey, kSFOperationItemsDescriptionKey, kSFOperationConvertMediaFormatsKey,
                           kSFOperationAnnouncedBytesKey})
        if (properties_.contains(key)) ask[key] = properties_.at(key);
    addIcon(ask, kSFOperationFileIconKey, fileIcon_);
    addIcon(ask, kSFOperationSmallFileIconKey, smallFileIcon_);
    return ask;
}

// Acts on the progress of the "Ask" body. The two counts are equal for the first piece: of 300
// bytes sent in hundreds, the reports are (100, 100, 300), (100, 200, 300) and (100, 300, 300).
// The first one starts a pipelined archive, the last one lets the device sleep if no files follow.
void SDFlicketClient::didSendAskData(std::int64_t bytesSent, std::int64_t totalSent, std::int64_t expected) {
    const bool hasFiles = !outgoing_->files().empty();
    if (bytesSent == totalSent) {
        if (hasFiles && link_->pipelining) startZipping();
    } else if (totalSent >= expected && !hasFiles) {
        releaseIdleSleepAssertion();
    }
}

// Runs once the receiver has agreed, possibly after a pipelined archive has been written and
// uploaded. The answer's values are stored before the event, so that they are known when it is
// reported.
void SDFlicketClient::askWasAccepted(const Dictionary& answer) {
    if (hasEnded()) return;
    // From here on finishIfUploaded() may end the send.
    accepted_ = true;
    for (const auto& [key, value] : answer) setProperty(value, key);
    notifyClientForEvent(kSFOperationEventPreprocess);
    // The event's receiver may have stopped the send, and then no zipper must be started.
    if (hasEnded()) return;
    if (outgoing_->files().empty()) return finishOperation();
    // Has to be read before startZipping(), which sets zipper_ in either case. A fresh archive is
    // marked as started by the zipper's own event; one already under way has passed that event, so
    // it is caught up on here.
    const bool isUnderWay = zipper_ != nullptr;
    startZipping();
    zipper_->setUserAccepted();
    if (isUnderWay) zipperFinished_ ? finishIfUploaded() : markStarted();
}

// May be called twice, from the progress of the "Ask" and from its acceptance; the second call
// changes nothing. The zipper gets its settings before zip(), and it refers back to the client
// weakly, because the client owns it.
void SDFlicketClient::startZipping() {
    if (zipper_) return;
    link_->allowNoRetry();  // the archive is written only once: a second "Ask" would have no upload to follow it
    zipper_ = std::make_shared<SDFlicketFileZipper>();
    zipper_->client = app.peer;
    zipper_->skipReadableCheckFiles = outgoing_->generatedFiles();
    zipper_->compressionType = compressionType_;
    zipper_->sourceFiles = outgoing_->files();
    zipper_->delegate = weak_from_this();
    zipper_->zip();
}

// Receives the zipper's events and turns them into the client's own.
void SDFlicketClient::fileZipper(SDFlicketFileZipper& zipper, SFOperationEvent event, const Value& property) {
    const Dictionary fields = property.to<Dictionary>().value_or(Dictionary());
    switch (event) {
        case kSFOperationEventStarted:
            // Both values have to be stored before uploadRequest() is built, which takes the size
            // and the content type from them.
            for (const auto key : {kSFOperationUseZip, kSFOperationTotalBytesKey}) setProperty(fields.at(key), key);
            link_->upload(uploadRequest(), weakly(this, std::mem_fn(&SDFlicketClient::uploadHasArrived)));
            // Without pipelining the receiver has already agreed, so the transfer starts now. With
            // it, askWasAccepted() decides.
            if (!link_->pipelining) markStarted();
            break;
        case kSFOperationEventProgress:
            // Until the receiver agrees startTime_ is unset, and progress is kept quiet.
            if (startTime_) notifyClientForEvent(event, fields);
            break;
        case kSFOperationEventFinished:
            zipperFinished_ = true;
            // Stored before finishIfUploaded(), so that the final results can tell what was left
            // out.
            if (zipper.leftOut().count > 0) setProperty(zipper.leftOut().encode(), kSFOperationLeftOutKey);
            finishIfUploaded();
            releaseIdleSleepAssertion();
            break;
        case kSFOperationEventErrorOccurred: fail(unarchive<Error>(property).value_or(Error{})); break;
        default: break;
    }
}

// Needs a zipper that has reported its start, since the body is its stream and the headers
// describe its archive.
HttpClientRequest SDFlicketClient::uploadRequest() const {
    HttpClientRequest request{.bodyStream = zipper_->copyReadStream()};
    const auto add = [&](std::string_view name, std::string_view value) {
        request.headers.add(std::string(name), std::string(value));
    };
    if (const auto total = properties_.at(kSFOperationTotalBytesKey).to<std::int64_t>())
        add(kSFOperationTotalBytesKey, std::to_string(*total));
    add(kHTTPHeaderContentType, properties_.get(kSFOperationUseZip, false)
                                    ? kHTTPMimeTypeZip
                                    : contentTypeForCompressionType(compressionType_));
    // Makes the body wait until the receiver says to go on. A pipelined upload leaves this out, as
    // it is meant to go without waiting.
    if (!link_->pipelining) add(kHTTPHeaderExpect, kHTTP100Continue);
    return request;
}

void SDFlicketClient::markStarted() {
    // Set before the event. It opens the way for progress and later tells finishIfUploaded() that
    // a start was reported.
    startTime_ = queue_->engine.now();
    notifyClientForEvent(kSFOperationEventStarted);
}

void SDFlicketClient::uploadHasArrived() {
    uploadFinished_ = true;
    properties_[kSFOperationHasArrivedKey] = true;
    // The writer still shows its full progress for a while.
    if (startTime_ && !zipperFinished_) notifyClientForEvent(kSFOperationEventProgress, Dictionary(properties_));
    finishIfUploaded();
}

// Success takes both: an archive that is whole, and the receiver's word that it has arrived. A small one can be there
// before the answer to the "Ask" is unfolded.
void SDFlicketClient::finishIfUploaded() {
    // Called from each place where one of the three can become true, so their order does not
    // matter.
    if (!zipperFinished_ || !uploadFinished_ || !accepted_) return;
    // Without a start time the whole transfer was over before the receiver's answer was handled,
    // so no start has been reported, and finishOperation() takes over.
    startTime_ ? notifyClientForEvent(kSFOperationEventFinished) : finishOperation();
}
