// How a client streams its files to the receiver.

#include "Daemon/flicket/sender/SDFlicketClient.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "platform/queues/Engine.h"
#include "platform/values/Archive.h"

// Equal counts mark the first piece of the body, the earliest moment for a pipelined archive. With
// files the device is kept awake until the zipper is done; without them, until the body's last
// piece is out.
void SDFlicketClient::didSendAskData(std::int64_t bytesSent, std::int64_t totalSent, std::int64_t expected) {
    const bool hasFiles = !outgoing_->files().empty();
    if (bytesSent == totalSent) {
        if (hasFiles && pipelining_) startZipping();
    } else if (totalSent >= expected && !hasFiles) {
        releaseIdleSleepAssertion();
    }
}

void SDFlicketClient::startZipping() {
    // The acceptance may find an archive which the progress of the "Ask" has already begun. A
    // second zipper would replace it in the middle of its upload.
    if (zipper_) return;
    zipper_ = std::make_shared<SDFlicketFileZipper>();
    zipper_->client = app.peer;
    zipper_->skipReadableCheckFiles = outgoing_->generatedFiles();
    zipper_->compressionType = compressionType_;
    zipper_->sourceFiles = outgoing_->files();
    zipper_->delegate = weak_from_this();
    zipper_->zip();
}

void SDFlicketClient::fileZipper(SDFlicketFileZipper& zipper, SFOperationEvent event, const Value& property) {
    const Dictionary fields = property.to<Dictionary>().value_or(Dictionary());
    switch (event) {
        case kSFOperationEventStarted:
            // Has to precede sendRequest(), whose headers are made from these two values.
            for (const auto key : {kSFOperationUseZip, kSFOperationTotalBytesKey}) setProperty(fields.at(key), key);
            sendRequest(kFlicketOperationUpload);
            if (!pipelining_) markStarted();
            break;
        case kSFOperationEventProgress:
            // A pipelined archive can progress before anyone has agreed, and that is not reported.
            if (startTime_) notifyClientForEvent(event, fields);
            break;
        case kSFOperationEventFinished:
            zipperFinished_ = true;
            if (zipper.leftOut().count > 0) setProperty(zipper.leftOut().encode(), kSFOperationLeftOutKey);
            finishIfUploaded();
            // The archive is whole, so writing it no longer needs the device awake.
            releaseIdleSleepAssertion();
            break;
        case kSFOperationEventErrorOccurred: fail(unarchive<Error>(property).value_or(Error{})); break;
        default: break;
    }
}

HttpClientRequest SDFlicketClient::uploadRequest() const {
    HttpClientRequest request{.bodyStream = zipper_->copyReadStream()};
    const auto add = [&](std::string_view name, std::string_view value) {
        request.headers.add(std::string(name), std::string(value));
    };
    // The header is left out if the zipper gave no number.
    if (const auto total = properties_.at(kSFOperationTotalBytesKey).to<std::int64_t>())
        add(kSFOperationTotalBytesKey, std::to_string(*total));
    add(kHTTPHeaderContentType, properties_.get(kSFOperationUseZip, false)
                                    ? kHTTPMimeTypeZip
                                    : contentTypeForCompressionType(compressionType_));
    // Without pipelining the receiver is to confirm before the body flows.
    if (!pipelining_) add(kHTTPHeaderExpect, kHTTP100Continue);
    return request;
}

void SDFlicketClient::markStarted() {
    // Both the progress and the way the send ends depend on this value, so it is set before the
    // event goes out.
    startTime_ = queue_->engine.now();
    notifyClientForEvent(kSFOperationEventStarted);
}

// Success takes both: an archive that is whole, and the receiver's word that it has arrived. A small one can be there
// before the answer to the "Ask" is unfolded.
void SDFlicketClient::finishIfUploaded() {
    // The upload's answer can come while that of the "Ask" is still being unfolded. Ending then
    // would lose the receiver's values, so askWasAccepted() calls again afterwards.
    if (!zipperFinished_ || !uploadFinished_ || unfolding_) return;
    // An unset start time means that Started was never reported, so Finished alone would come out
    // of nowhere.
    startTime_ ? notifyClientForEvent(kSFOperationEventFinished) : finishOperation();
}
