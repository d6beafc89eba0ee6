#include "platform/progress/Progress.h"

#include <algorithm>

#include "platform/queues/Program.h"

namespace {

// All that a program has published, also those that were unpublished since.
struct Publications {
    std::mutex mutex;
    std::vector<std::weak_ptr<Progress>> list;
};

}  // namespace

template <class T>
T Progress::read(const T& field) const {
    const std::lock_guard lock(mutex_);
    return field;
}

template <class T>
void Progress::write(T& field, T value) {
    const std::lock_guard lock(mutex_);
    field = std::move(value);
}

std::int64_t Progress::totalUnitCount() const { return read(total_); }

void Progress::setTotalUnitCount(std::int64_t count) {
    write(total_, count);
    tellObservers();
}

std::int64_t Progress::completedUnitCount() const { return read(completed_); }

void Progress::setCompletedUnitCount(std::int64_t count) {
    write(completed_, count);
    tellObservers();
}

void Progress::addChild(std::shared_ptr<Progress> child, std::int64_t pendingUnitCount) {
    Subscription changes = child->observe(weakly(this, [](Progress& self) { self.tellObservers(); }));
    std::unique_lock lock(mutex_);
    children_.push_back({child, pendingUnitCount, std::move(changes)});
    lock.unlock();
    if (isCancelled()) child->cancel();
    tellObservers();
}

// A parent's lock is taken before its children's, never after.
double Progress::fractionCompleted() const {
    const std::lock_guard lock(mutex_);
    if (total_ <= 0) return 0;
    auto done = static_cast<double>(completed_);
    for (const Child& child : children_)
        done += static_cast<double>(child.weight) * child.progress->fractionCompleted();
    return std::clamp(done / static_cast<double>(total_), 0.0, 1.0);
}

std::optional<double> Progress::estimatedTimeRemaining() const { return read(timeRemaining_); }

void Progress::setEstimatedTimeRemaining(std::optional<double> seconds) { write(timeRemaining_, seconds); }

Progress::TransferState Progress::transferState() const { return read(transferState_); }

void Progress::setTransferState(TransferState state) { write(transferState_, state); }

void Progress::markFailed(std::string description) {
    const std::lock_guard lock(mutex_);
    transferState_ = TransferState::failed;
    if (!failure_) failure_ = std::move(description);
}

std::optional<std::string> Progress::failureDescription() const { return read(failure_); }

void Progress::setCancellationHandler(Task handler) {
    std::unique_lock lock(mutex_);
    if (!cancelled_) return cancellationHandler_.swap(handler);
    lock.unlock();
    if (handler) handler();
}

void Progress::cancel() {
    const auto self = shared_from_this();  // the handler may drop the last other reference
    std::unique_lock lock(mutex_);
    if (std::exchange(cancelled_, true)) return;
    const Task handler = std::exchange(cancellationHandler_, nullptr);
    std::vector<std::shared_ptr<Progress>> children;
    for (const Child& child : children_) children.push_back(child.progress);
    lock.unlock();

    for (const auto& child : children) child->cancel();
    if (handler) handler();
    tellObservers();
}

bool Progress::isCancelled() const { return read(cancelled_); }

Subscription Progress::observe(Task changed) {
    const std::lock_guard lock(mutex_);
    const std::uint64_t number = ++lastObserver_;
    observers_[number] = std::make_shared<Task>(std::move(changed));
    return Subscription(weakly(this, [number](Progress& self) {
        std::unique_lock lock(self.mutex_);
        const auto removed = self.observers_.extract(number);
        lock.unlock();
    }));
}

void Progress::tellObservers() {
    std::unique_lock lock(mutex_);
    std::vector<std::weak_ptr<Task>> observers;
    for (const auto& [number, observer] : observers_) observers.push_back(observer);
    lock.unlock();
    for (const auto& weak : observers)
        if (const auto observer = weak.lock()) (*observer)();
}

void Progress::publish(Subject subject) {
    write(subject_, {std::move(subject)});
    const auto publications = Program::current().shared<Publications>();
    const std::lock_guard lock(publications->mutex);
    std::erase_if(publications->list,
                  [this](const auto& entry) { return entry.expired() || entry.lock().get() == this; });
    publications->list.push_back(weak_from_this());
}

void Progress::unpublish() { write(subject_, {}); }

std::optional<Progress::Subject> Progress::subject() const { return read(subject_); }

std::vector<std::shared_ptr<Progress>> Progress::allPublished() {
    const auto publications = Program::current().shared<Publications>();
    const std::lock_guard lock(publications->mutex);
    std::vector<std::shared_ptr<Progress>> published;
    for (const auto& entry : publications->list)
        if (auto progress = entry.lock(); progress && progress->subject()) published.push_back(std::move(progress));
    return published;
}
