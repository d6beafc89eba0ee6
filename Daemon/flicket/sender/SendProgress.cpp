#include "Daemon/flicket/sender/SendProgress.h"

#include <algorithm>

#include "platform/queues/Program.h"
#include "platform/values/Archive.h"
#include "vuvidir/Logs.h"

namespace {
constexpr std::int64_t totalUnits = 100, conversionUnits = 20;
}

SendProgress::~SendProgress() { progress_->unpublish(); }

void SendProgress::publish(std::string_view caller, const std::string& bundleID, const Dictionary& properties,
                           const std::string& personID, Task cancelled) {
    if (progress_->subject() || bundleID.empty() || personID.empty()) return;
    const auto* sessionID = properties.find<std::string>(kSFOperationSessionIDKey);
    if (!sessionID) return flicket_log.error("%{public}s sessionID is NULL", caller);
    progress_->setTotalUnitCount(totalUnits);
    progress_->setCancellationHandler([queue = Program::current().mainQueue, cancelled] { queue->async(cancelled); });
    progress_->publish({.bundleID = bundleID, .sessionID = *sessionID, .personID = personID});
}

void SendProgress::addConversion(std::shared_ptr<Progress> conversion, Task converting) {
    if (allowedWaiting_) return;
    if (!conversionProgress_) {
        conversionProgress_ = std::make_shared<Progress>();
        const Task changed = conversionChanges_.guard([this, converting] { conversionChanged(converting); });
        conversionObserver_ =
            conversionProgress_->observe([queue = Program::current().mainQueue, changed] { queue->async(changed); });
    }
    conversionProgress_->setTotalUnitCount(conversionProgress_->totalUnitCount() + totalUnits);
    conversionProgress_->addChild(std::move(conversion), totalUnits);
}

void SendProgress::conversionChanged(const Task& converting) {
    const double fraction = conversionProgress_->fractionCompleted();
    if (!hadConversion_) progress_->setCompletedUnitCount(static_cast<std::int64_t>(fraction * conversionUnits));
    const bool isNews = !std::exchange(conversionNotified_, true);
    if (fraction >= 1) dropConversions();
    if (isNews) converting();
}

void SendProgress::dropConversions() {
    hadConversion_ |= conversionProgress_ != nullptr;
    conversionNotified_ = false;
    conversionChanges_.reset();
    conversionObserver_.cancel();
    conversionProgress_.reset();
}

void SendProgress::follow(SFOperationEvent event, const Dictionary& results) {
    using enum Progress::TransferState;
    switch (event) {
        case kSFOperationEventConverting: return progress_->setTransferState(converting);
        case kSFOperationEventConnecting:
        case kSFOperationEventWaitForAnswer:
            if (conversionProgress_) return;
            allowedWaiting_ |= event == kSFOperationEventWaitForAnswer;
            return progress_->setTransferState(waiting);
        case kSFOperationEventStarted:
            dropConversions();
            progress_->setCompletedUnitCount(hadConversion_ ? conversionUnits : 0);
            return progress_->setTransferState(transferring);
        case kSFOperationEventProgress: return showTransfer(results);
        case kSFOperationEventCancelled: dropConversions(); return progress_->setTransferState(cancelled);
        case kSFOperationEventFinished: return progress_->setTransferState(finished);
        case kSFOperationEventErrorOccurred:
            dropConversions();
            return progress_->markFailed(unarchive<Error>(results.at(kSFOperationErrorKey)).value_or(Error{}).text);
        default: return;
    }
}

// The total is read each time: an "Ask" may be accepted while the files are still being counted.
void SendProgress::showTransfer(const Dictionary& results) {
    const double total = results.get(kSFOperationTotalBytesKey, 0.0);
    const double fraction = total > 0 ? std::clamp(results.get(kSFOperationBytesCopiedKey, 0.0) / total, 0.0, 1.0) : 0;
    const std::int64_t start = hadConversion_ ? conversionUnits : 0;
    progress_->setCompletedUnitCount(start + static_cast<std::int64_t>(fraction * (totalUnits - start)));
    progress_->setEstimatedTimeRemaining(results.at(kSFOperationTimeRemainingKey).to<double>());
}
