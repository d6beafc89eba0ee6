#include "Daemon/flicket/receiver/IncomingItems.h"

#include "Daemon/flicket/receiver/ReceiveFolder.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/queues/FreeSpace.h"
#include "vuvidir/Logs.h"

bool IncomingItems::thereIsEnoughFreeSpace(std::optional<std::int64_t> totalBytes) const {
    if (SDStatusMonitor::sharedMonitor()->testDiskFull()) return false;
    const Result<std::int64_t> room = spaceAboveReserve(*destination_);
    if (!room) flicket_log.error("SDFlicketConnection::thereIsEnoughFreeSpace failed %@", room.error());
    return !room || !totalBytes || *totalBytes < *room;
}

void IncomingItems::startReceivingFile(std::shared_ptr<SDFlicketFileZipper> zipper) {
    zipper_ = std::move(zipper);
    zipper_->setDestination(*destination_);
    if (state_ != State::unaccepted) zipper_->setUserAccepted();
    zipper_->unzip();
}

Result<void> IncomingItems::accept() {
    if (!destination_) return posixError(posix::notPermitted);
    state_ = State::accepted;
    if (const Error error = keepIfWhole().error()) {
        state_ = State::unaccepted;
        return error;
    }
    if (zipper_) zipper_->setUserAccepted();
    return {};
}

Result<void> IncomingItems::arrived(Array urls) {
    urls_ = std::move(urls);
    isWhole_ = true;
    return keepIfWhole();
}

Result<void> IncomingItems::keepIfWhole() {
    if (state_ != State::accepted || !isWhole_) return {};
    TRY(markAcceptedAndWhole(*destination_));
    state_ = State::kept;
    return {};
}

// The archive reader ends by deleting what it has begun, which can be very many files: nobody waits for that here. What
// it has written counts against the shared allowance for as long as it lives.
void IncomingItems::stop() {
    Task endWriting;
    if (zipper_) {
        zipper_->delegate.reset();
        endWriting = [zipper = std::exchange(zipper_, nullptr)] { zipper->stop(); };
    }
    if (destination_ && state_ == State::unaccepted)
        discardTransferFolder(destination_->parent_path(), std::move(endWriting));
    else if (endWriting)
        Program::current().background(
            [&engine = Program::current().engine, endWriting = std::move(endWriting)] { engine.blocking(endWriting); });
}

void IncomingItems::removeUnlessKept() {
    if (zipper_) zipper_->stop();
    if (destination_ && state_ != State::kept) removeDestinationDirectory(*destination_);
}
