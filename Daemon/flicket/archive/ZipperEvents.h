#pragma once

#include <mutex>

#include "platform/queues/Queue.h"
#include "platform/values/Error.h"
#include "vuvidir/OperationKeys.h"

// Makes a zipper's events of what its work tells, and brings them to a queue. However fast the work goes, at most one
// progress event waits there. Called from any thread; lives in a shared_ptr.
class ZipperEvents : public std::enable_shared_from_this<ZipperEvents> {
public:
    using Handler = std::function<void(SFOperationEvent, const Value& property)>;

    ZipperEvents(std::shared_ptr<Queue> queue, Handler handler)
        : queue_(std::move(queue)), handler_(std::move(handler)) {}

    void started(bool useZip, std::int64_t totalBytes);  // a total of 0 is not known
    void userAccepted();  // the time that is left counts from here, since what follows may have waited for it
    void entryProgress(std::int64_t bytes);
    void entryFinished(std::int64_t size);
    void topLevelItemFinished();

    // One of the two, last. The first comes after a pause in which the full progress stays visible.
    void finished(Array urls);
    void failed(const Error& error);

private:
    enum class Force { no, yes };

    void notifyProgress(Force force);  // with the mutex held
    void armTrailingProgress(Duration delay);
    void deliverProgress();
    void post(Duration delay, SFOperationEvent event, Value property);

    const std::shared_ptr<Queue> queue_;
    const Handler handler_;

    std::mutex mutex_;
    Instant timeStarted_, lastProgress_;
    std::optional<Instant> trailingProgress_;  // when it is due
    std::optional<Dictionary> waitingProgress_;
    std::int64_t totalBytes_ = 0, totalBytesCopied_ = 0, entryBytes_ = 0, lastBytesCopied_ = 0, filesCopied_ = 0;
    std::int64_t bytesBeforeStart_ = 0;
    bool ended_ = false;
};
