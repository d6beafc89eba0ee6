/*
 * Keeps a queue's tasks in a list and runs them in turns, with the scheduled flag allowing one
 * turn at a time. Whoever turns the flag from false to true hands the queue to the engine or, if
 * it has a target, posts the turn there as a task. A turn runs its tasks with the mutex released,
 * then clears the flag or hands the queue over again. Delayed tasks stay in a map until an alarm
 * posts a task that fetches them. A thread-local chain of frames records what is running, for
 * isCurrent() and the deadlock check.
 */
#include "platform/queues/Queue.h"

#include <deque>
#include <map>

#include "platform/queues/Engine.h"
#include "platform/queues/Semaphore.h"
#include "platform/values/Check.h"

namespace {

constexpr int tasksPerTurnOnTarget = 64;

// One running task. It is linked to the task that it runs inside on this thread, and to the one that waits for it
// on another.
struct Frame {
    explicit Frame(Queue* queue, const Frame* waiter = nullptr) : queue(queue), below(top), waiter(waiter) {
        top = this;
    }
    ~Frame() { top = below; }

    // Searches down this thread's frames and across to those of waiting threads. If a task on a
    // syncs onto b, the frame on b has a's frame as its waiter, so a is found from there too. The
    // waiter's frame outlives the search, because sync() does not return before the task has
    // ended.
    static bool holds(const Frame* frame, const Queue* wanted) {
        return frame && (frame->queue == wanted || holds(frame->below, wanted) || holds(frame->waiter, wanted));
    }

    Queue* const queue;
    const Frame* const below;
    const Frame* const waiter;
    static inline thread_local const Frame* top = nullptr;
};

std::exception_ptr runInFrame(Queue* queue, const Frame* waiter, const Task& task) {
    const Frame frame(queue, waiter);
    try {
        task();
        return nullptr;
    } catch (...) {
        return std::current_exception();
    }
}

}  // namespace

struct Queue::State {
    struct Posted {
        Task task;
        AtClose atClose;
    };
    struct Pending {
        Task task;
        Engine::Alarm alarm;
    };

    // A closed queue runs in spite of suspensions, or a sync() whose task was kept would wait for
    // ever.
    bool runnable() const { return !tasks.empty() && (suspensions == 0 || closed); }

    // Whether the caller is the one who has to schedule the queue.
    bool claim() { return runnable() && !std::exchange(scheduled, true); }

    Task next() {
        Task task = std::move(tasks.front().task);
        tasks.pop_front();
        return task;
    }

    static bool runHereIfIdle(Queue& queue, const Task& task, AtClose atClose);

    std::mutex mutex;
    std::deque<Posted> tasks;
    std::map<Delayed, Pending> delayed;
    Delayed lastDelayed = 0;
    int suspensions = 0;
    bool scheduled = false;  // the engine has the queue, or a turn is running
    bool closed = false;
};

Queue::Queue(Program& program, Engine& engine, std::string label, std::shared_ptr<Queue> target)
    : program(program),
      engine(engine),
      label(std::move(label)),
      target_(std::move(target)),
      state_(std::make_unique<State>()) {}

Queue::~Queue() = default;

void Queue::async(Task task) {
    CHECK(task);
    post(std::move(task), AtClose::drop);
}

void Queue::post(Task task, AtClose atClose) {
    // The task may free this queue's last owner before we have left.
    const auto self = shared_from_this();
    std::unique_lock lock(state_->mutex);
    if (state_->closed && atClose == AtClose::drop) return;
    state_->tasks.push_back({std::move(task), atClose});
    // If the flag is already set, the turn under way or to come looks at the list under this mutex
    // before it gives the flag up, so the task is not missed.
    if (!state_->claim()) return;
    lock.unlock();
    schedule();
}

void Queue::schedule() {
    // The turn has to survive the target's close(). Were it dropped, scheduled would stay true
    // here and no later post would bring a new turn.
    if (target_)
        target_->post([self = shared_from_this()] { self->runTurn(tasksPerTurnOnTarget); }, AtClose::keep);
    else
        engine.ready(shared_from_this());
}

Queue::Delayed Queue::after(Duration delay, Task task) {
    CHECK(task);
    // Held until the entry is stored. An alarm that goes off at once needs this mutex to post, and
    // so its task finds the entry in the map.
    std::lock_guard lock(state_->mutex);
    const Delayed delayed = ++state_->lastDelayed;
    if (state_->closed) return delayed;
    const auto alarm = engine.callAt(later(engine.now(), delay), [self = shared_from_this(), delayed] {
        self->async([queue = self.get(), delayed] {
            if (const Task due = queue->takeDelayed(delayed)) due();
        });
    });
    state_->delayed[delayed] = {std::move(task), alarm};
    return delayed;
}

void Queue::cancel(Delayed delayed) { takeDelayed(delayed); }

// Removing the entry decides between cancel() and the due task: whichever comes first gets the
// task, and the other an empty one.
Task Queue::takeDelayed(Delayed delayed) {
    std::unique_lock lock(state_->mutex);
    auto entry = state_->delayed.extract(delayed);
    lock.unlock();
    if (!entry) return {};
    engine.cancel(entry.mapped().alarm);
    return std::move(entry.mapped().task);
}

void Queue::sync(const Task& task) {
    // A turn here needs a turn on each target in the chain, so one of them waiting for the caller
    // is enough for a deadlock.
    for (const Queue* queue = this; queue; queue = queue->target_.get())
        if (queue->isCurrent()) fatal("deadlock: sync onto \"" + queue->label + "\", which waits for the caller");
    if (State::runHereIfIdle(*this, task, AtClose::keep)) return;

    const Semaphore done(engine);
    std::exception_ptr thrown;
    // The task may refer to locals, because done.wait() holds this call open until the signal.
    // Frame::top is read here, on the caller's own thread.
    post(
        [this, &task, &thrown, done, waiter = Frame::top] {
            thrown = runInFrame(this, waiter, task);
            done.signal();
        },
        AtClose::keep);
    done.wait();
    if (thrown) std::rethrow_exception(thrown);
}

bool Queue::runHereIfIdle(const Task& task) { return State::runHereIfIdle(*this, task, AtClose::drop); }

bool Queue::State::runHereIfIdle(Queue& queue, const Task& task, AtClose atClose) {
    if (queue.target_ || queue.engine.bindsToThread()) return false;
    {
        State& state = *queue.state_;
        std::lock_guard lock(state.mutex);
        if (state.closed && atClose == AtClose::drop) return false;
        // A queue that is neither scheduled nor suspended has an empty list, so whoever gets the
        // flag here overtakes no earlier task.
        if (state.suspensions > 0 || std::exchange(state.scheduled, true)) return false;
    }
    const auto held = queue.shared_from_this();
    const std::exception_ptr thrown = runInFrame(&queue, nullptr, task);
    // Comes before the rethrow, or a throwing task would leave the queue scheduled for good. It
    // also picks up what was posted meanwhile.
    queue.endTurn();
    if (thrown) std::rethrow_exception(thrown);
    return true;
}

void Queue::suspend() {
    std::lock_guard lock(state_->mutex);
    ++state_->suspensions;
}

void Queue::resume() {
    std::unique_lock lock(state_->mutex);
    if (state_->suspensions-- == 0) fatal("\"" + label + "\" is resumed more often than it was suspended");
    if (!state_->claim()) return;
    lock.unlock();
    schedule();
}

bool Queue::isCurrent() const { return Frame::holds(Frame::top, this); }

void Queue::assertCurrent(const char* file, int line) const {
    if (!isCurrent())
        fatal("must run on \"" + label + "\", not " + (current() ? "on \"" + current()->label + '"' : "off the queues"),
              file, line);
}

Queue* Queue::current() { return Frame::top ? Frame::top->queue : nullptr; }

void Queue::runTurn(int taskLimit) {
    const Frame frame(this);
    while (taskLimit--) {
        std::unique_lock lock(state_->mutex);
        if (!state_->runnable()) {
            // Cleared under the same lock as the check, so a post is either seen here or finds the
            // flag false and schedules.
            state_->scheduled = false;
            return;
        }
        const Task task = state_->next();
        lock.unlock();
        task();
    }
    endTurn();
}

void Queue::endTurn() {
    std::unique_lock lock(state_->mutex);
    if (!(state_->scheduled = state_->runnable())) return;
    lock.unlock();
    schedule();
}

void Queue::close() {
    std::unique_lock lock(state_->mutex);
    state_->closed = true;
    auto tasks = std::exchange(state_->tasks, {});
    const auto delayed = std::exchange(state_->delayed, {});
    // What is dropped stays in the local containers until after the unlock, since destroying a
    // task may call this queue.
    for (State::Posted& posted : tasks)
        if (posted.atClose == AtClose::keep) state_->tasks.push_back(std::move(posted));
    const bool claimed = state_->claim();
    lock.unlock();

    for (const auto& [number, pending] : delayed) engine.cancel(pending.alarm);
    if (claimed) schedule();
}
