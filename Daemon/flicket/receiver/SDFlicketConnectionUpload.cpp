/*
 * Takes in the archive of an "Upload" and answers it. receiveUpload() checks the state, the
 * destination and the room before startReceivingFile() gives the body to a zipper, whose events
 * come back through fileZipper(). The zipper may run before the user has accepted; its progress is
 * stored then, but not announced. Items of an accepted transfer are marked as kept before the
 * answer is sent, and once it has left they are moved to the folder the user chose, if any, and
 * the finish is reported.
 */
#include "Daemon/flicket/receiver/ReceiveFolder.h"
#include "Daemon/flicket/receiver/SDFlicketConnection.h"
#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/flicket/support/FlicketFiles.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/flicket/support/FlicketUtilities.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/queues/FreeSpace.h"
#include "platform/urls/Urls.h"
#include "platform/values/Archive.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

// Values travel percent-escaped: "application%2Fx-cpio" becomes "application/x-cpio". A missing
// header gives nothing.
std::optional<std::string> headerValue(const HttpServerRequest& request, std::string_view name) {
    const auto value = request.headers.find(name);
    if (!value) flicket_log.notice("SDFlicketConnection::_HTTPServerRequestCopyProperty returned NULL");
    return value ? percentUnescaped(*value) : std::nullopt;
}

// A negative total is none; one beyond all numbers is as large as can be.
std::optional<std::int64_t> parseTotal(std::string_view text) {
    // Once nothing but digits is left, parsing can fail only because the number is too large, and
    // so the fallback can stand for the greatest one.
    if (text.empty() || text.find_first_not_of("0123456789") != text.npos) return {};
    return parseNumber<std::int64_t>(text).value_or(INT64_MAX);
}

}  // namespace

void SDFlicketConnection::receiveUpload() {
    // The question before this upload was turned down, so there is nothing that the files could
    // belong to.
    if (askState_ == AskState::refused) {
        flicket_log.error("SDFlicketConnection::didReceiveRequest askRequest NULL userAccepted false");
        return sendUploadResponse(kFlicketStatusBadRequest);
    }
    flicket_log.notice("Flicket received upload request");
    storeUploadHeaders();
    if (!destination_) {
        flicket_log.error("SDFlicketConnection::startReceivingFile destination is nil");
        storeError(posixError(posix::invalidArgument));
        return sendUploadResponse(kFlicketStatusFailed);
    }
    if (!thereIsEnoughFreeSpace()) return refuseUploadForSpace();
    // Sent after the checks, so that a sender who waits for it does not transmit an archive that
    // has no room.
    if (uploadRequest_->headers.expectsContinue()) enqueueResponse(uploadRequest_, kFlicketStatusContinue);
    startReceivingFile();
}

void SDFlicketConnection::storeUploadHeaders() {
    if (const auto type = headerValue(*uploadRequest_, kHTTPHeaderContentType))
        properties_[kHTTPHeaderContentType] = *type;
    if (const auto total = parseTotal(headerValue(*uploadRequest_, kSFOperationTotalBytesKey).value_or("")))
        properties_[kSFOperationTotalBytesKey] = *total;
}

bool SDFlicketConnection::thereIsEnoughFreeSpace() const {
    if (monitor_->testDiskFull()) return false;
    const Result<std::int64_t> room = spaceAboveReserve(*destination_);
    if (!room) flicket_log.error("SDFlicketConnection::thereIsEnoughFreeSpace failed %@", room.error());
    const auto total = properties_.at(kSFOperationTotalBytesKey).to<std::int64_t>();
    // An unknown room or an unknown total does not stop the upload. A total that equals the room
    // is refused, as the comparison is strict.
    return !room || !total || *total < *room;
}

void SDFlicketConnection::refuseUploadForSpace() {
    flicket_log.error("SDFlicketConnection::kSFOperationErrorNotEnoughSpace");
    storeError(sharingOperationError(kSFOperationErrorNotEnoughSpace));
    // A sender who waits for a "continue" gets the failed expectation instead, with a single zero
    // byte as the body unless enableBugs() is set.
    if (!uploadRequest_->headers.expectsContinue()) return sendUploadResponse(kFlicketStatusInsufficientStorage);
    sendUploadResponse(kFlicketStatusExpectationFailed, monitor_->enableBugs() ? Bytes{} : Bytes{0});
}

void SDFlicketConnection::startReceivingFile() {
    zipper_ = std::make_shared<SDFlicketFileZipper>(claimant());
    zipper_->senderName = person_->displayName;
    zipper_->shouldExtractImagesFromStirpics = shouldExtractImagesFromStirpics_;
    zipper_->setPlaceholderFiles(properties_.get(kSFOperationFilesKey, Array{}));
    zipper_->totalBytes = properties_.get(kSFOperationTotalBytesKey, std::int64_t{0});
    zipper_->compressionType = compressionTypeForContentType(properties_.get(kHTTPHeaderContentType, ""));
    zipper_->setDestination(*destination_);
    zipper_->setReadStream(uploadRequest_->body);
    zipper_->delegate = std::static_pointer_cast<SDFlicketConnection>(shared_from_this());
    // Like the rest of the setup this has to come before unzip(). Until the acceptance the
    // unpacked bytes count against the sender's claimant.
    if (askState_ == AskState::accepted) zipper_->setUserAccepted();
    zipper_->unzip();
}

void SDFlicketConnection::fileZipper(SDFlicketFileZipper& zipper, SFOperationEvent event, const Value& property) {
    if (event == kSFOperationEventProgress) {
        const Dictionary& progress = *property.as<Dictionary>();
        // Stored even while nobody is told, so that later events carry the latest numbers.
        storeFilesCopied(properties_, progress);
        for (const auto key : {kSFOperationBytesCopiedKey, kSFOperationTimeRemainingKey})
            properties_[key] = progress.at(key);
        if (startTime_) notifyClientForEvent(kSFOperationEventProgress);
    } else if (event == kSFOperationEventFinished) {
        receivedItems_ = *property.as<Array>();
        if (zipper.leftOut().count > 0) properties_[kSFOperationLeftOutKey] = zipper.leftOut().encode();
        // Without an acceptance nothing is marked yet, and the answer waits behind that to the
        // "Ask".
        const bool fine = askState_ != AskState::accepted || keepItemsIfWhole();
        sendUploadResponse(fine ? kFlicketStatusOK : kFlicketStatusFailed);
    } else if (event == kSFOperationEventErrorOccurred) {
        const Error error = *unarchive<Error>(property);
        storeError(error);
        // An answer would wait behind the "Ask" for a user who may never come.
        if (askRequest_ && zipper.exceededAllowance()) return notifyClientForEvent(kSFOperationEventErrorOccurred);
        sendUploadResponse(isNotEnoughSpace(error) ? kFlicketStatusInsufficientStorage : kFlicketStatusFailed);
    }
}

// Before the sender can hear of success, which is when both the "Ask" and the "Upload" are answered.
Result<void> SDFlicketConnection::keepItemsIfWhole() {
    // An archive without items needs no mark and counts as a success.
    if (receivedItems_.empty()) return {};
    const Result<void> marked = markAcceptedAndWhole(*destination_);
    itemsAreKept_ = static_cast<bool>(marked);
    if (!marked) storeError(marked.error());
    return marked;
}

// The items have gone to the receive folder in any case, since an upload may begin before the user has chosen another.
void SDFlicketConnection::didSendUploadResponse() {
    if (!chosenDestination_) return finishWithItems(receivedItems_);
    delayedFinish_ = true;
    const auto finish = weakly(this, [](SDFlicketConnection& self, const Array& urls) { self.finishWithItems(urls); });
    // The work gets copies of the URLs and the folder, and finish does nothing if the connection
    // has gone meanwhile.
    Program::current().background([finish, queue = queue_, urls = receivedItems_, folder = *chosenDestination_] {
        queue->async(std::bind(finish, moveReceivedItems(urls, folder)));
    });
}

void SDFlicketConnection::finishWithItems(const Array& urls) {
    // Items that are already there, such as links, stay ahead of the files.
    Array items = properties_.get(kSFOperationItemsKey, Array{});
    items.insert(items.end(), urls.begin(), urls.end());
    properties_[kSFOperationItemsKey] = std::move(items);
    notifyClientForEvent(kSFOperationEventFinished);
}

void SDFlicketConnection::sendUploadResponse(int code, Bytes body) {
    // Taking the request out makes a second call send nothing; the assertion is released either
    // way.
    if (const Request request = std::exchange(uploadRequest_, nullptr)) enqueueResponse(request, code, std::move(body));
    releaseIdleSleepAssertion();
}
