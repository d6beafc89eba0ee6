#pragma once

#include <map>
#include <mutex>

#include "platform/queues/Lifetime.h"
#include "platform/queues/Time.h"
#include "platform/values/Files.h"

// How far a piece of work has come, counted in units. Lives in a shared_ptr; for any thread. Observers and the
// cancellation handler run on the thread that brought the change about, with no lock held.
class Progress : public std::enable_shared_from_this<Progress> {
public:
    enum class TransferState {
        none = 0,
        converting = 1,
        waiting = 2,
        transferring = 3,
        cancelled = 4,
        failed = 5,
        finished = 6
    };

    // What a published progress is about: a folder that is being filled, or what an app sends to a person.
    struct Subject {
        Path folder;
        std::string bundleID, sessionID, personID;
    };

    explicit Progress(std::int64_t totalUnitCount = 0) : total_(totalUnitCount) {}

    std::int64_t totalUnitCount() const;
    void setTotalUnitCount(std::int64_t count);
    std::int64_t completedUnitCount() const;  // without what the children have done
    void setCompletedUnitCount(std::int64_t count);
    // The child stands for that many units of the total, and is cancelled with this one.
    void addChild(std::shared_ptr<Progress> child, std::int64_t pendingUnitCount);
    double fractionCompleted() const;  // 0 to 1; 0 without a total

    std::optional<double> estimatedTimeRemaining() const;  // seconds
    void setEstimatedTimeRemaining(std::optional<double> seconds);

    TransferState transferState() const;
    void setTransferState(TransferState state);
    void markFailed(std::string description);  // the first description stays
    std::optional<std::string> failureDescription() const;

    void setCancellationHandler(Task handler);  // runs once; at once when it is cancelled already
    void cancel();
    bool isCancelled() const;

    // Told of each change of the counts, a child's too, and of the cancellation.
    Subscription observe(Task changed);

    // A published progress is listed in its program until it is unpublished or gone. On a queue of that program.
    void publish(Subject subject);
    void unpublish();
    std::optional<Subject> subject() const;  // nothing unless it is published
    static std::vector<std::shared_ptr<Progress>> allPublished();

private:
    struct Child {
        std::shared_ptr<Progress> progress;
        std::int64_t weight;
        Subscription changes;
    };

    template <class T>
    T read(const T& field) const;
    template <class T>
    void write(T& field, T value);
    void tellObservers();

    mutable std::mutex mutex_;
    std::int64_t total_, completed_ = 0;
    std::vector<Child> children_;
    std::optional<double> timeRemaining_;
    TransferState transferState_ = TransferState::none;
    std::optional<std::string> failure_;
    bool cancelled_ = false;
    Task cancellationHandler_;
    std::map<std::uint64_t, std::shared_ptr<Task>> observers_;
    std::uint64_t lastObserver_ = 0;
    std::optional<Subject> subject_;
};
