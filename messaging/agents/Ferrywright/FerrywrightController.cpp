/*
 * Runs uploads and downloads and keeps each in running_ until it finishes. A start first inserts
 * the entry and then creates the transfer, because the handlers need the entry's iterator. A
 * cancel only asks the transfer to stop; the entry is removed by the same handler that ends other
 * transfers. All calls must be made on the controller's queue.
 */
#include "messaging/agents/Ferrywright/FerrywrightController.h"

#include "platform/queues/Engine.h"

using chunkvault::Receipt;
using chunkvault::Transfer;

namespace {
constexpr Duration progressIntervalMin = 100ms;
}

Transfer::Handlers FerrywrightController::handlersFor(std::list<Running>::iterator running, Progressed progressed,
                                                      Completion completion) {
    Engine& engine = queue_->engine;
    const auto finished = [this, running, completion](Result<Receipt> outcome) {
        // A download that arrived but cannot be put in place is reported as failed.
        if (outcome && running->download)
            if (const Result<void> placed = running->download->putInPlace(); !placed) outcome = placed.error();
        running_.erase(running);
        completion(std::move(outcome));
    };
    // Starting at the present moment lets the first report through at once. The instant is shared
    // so that copies of the handler keep one common pace.
    const auto moved = [&engine, progressed, begun = engine.now(), next = std::make_shared<Instant>(engine.now())](
                           std::int64_t done, std::int64_t total) {
        const Instant now = engine.now();
        if (now < *next) return;
        *next = now + progressIntervalMin;
        // The last value is bytes per second: 500,000 bytes after 250 ms give 2,000,000. In the
        // first millisecond it is 0, which avoids a division by zero.
        const std::int64_t milliseconds = (now - begun) / 1ms;
        progressed({done, total, milliseconds ? done * 1000 / milliseconds : 0});
    };
    return {finished, moved};
}

void FerrywrightController::sendFilePath(OpenFile file, std::string transferID, Progressed progressed,
                                         Completion completion) {
    queue_->assertCurrent();
    const auto running = running_.insert(running_.end(), {.sendID = std::move(transferID)});
    running->transfer = Transfer::upload(queue_, std::move(file.descriptor), Transfer::Keep::thirtyDaysAfterFirstFetch,
                                         handlersFor(running, std::move(progressed), std::move(completion)));
}

void FerrywrightController::cancelSendTransferID(const std::string& transferID) {
    queue_->assertCurrent();
    // A download has no sendID, and an empty optional equals no string, so only sends match.
    for (const Running& running : running_)
        if (running.sendID == transferID) running.transfer->cancel();
}

void FerrywrightController::receiveFileTransfer(Receipt receipt, NewFile file, Progressed progressed,
                                                Completion completion) {
    queue_->assertCurrent();
    Result<Descriptor> output = file.descriptor();
    // Queued rather than called, so the completion does not run inside this call.
    if (!output) return queue_->async(std::bind_front(completion, output.error()));
    const auto running = running_.insert(running_.end(), {.download = std::move(file)});
    running->transfer = Transfer::download(queue_, std::move(receipt), std::move(*output),
                                           handlersFor(running, std::move(progressed), std::move(completion)));
}
