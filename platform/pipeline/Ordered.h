#pragma once

#include <deque>

#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/values/Result.h"

// Works on several jobs at once and lets them leave in the order in which they came. One producer takes a spare job,
// fills it and pushes it; one consumer pops it and gives it back. Each of the two blocks on a queue of its own. The
// jobs are all the memory there is. Whoever gives up calls fail(), from any thread: the others then get that error.
template <class Job>
class Ordered {
public:
    using Ptr = std::unique_ptr<Job>;
    using Work = std::function<Result<void>(Job&)>;  // may still run when the Ordered is gone

    Ordered(Program& program, const std::string& label, int workers, int jobs, Work work)
        : state_(std::make_shared<State>(program.engine, std::move(work))), sparesWorthWaking_(jobs / 2) {
        while (workers--) workers_.push_back(program.makeQueue(label));
        while (jobs--) state_->spare.push_back(std::make_unique<Job>());
    }
    ~Ordered() { fail(posixError(posix::cancelled)); }

    Result<Ptr> take() {
        State& state = *state_;
        Lock lock(state.mutex);
        state.hasSpare.wait(lock, [&] { return state.error || !state.spare.empty(); });
        if (state.error) return state.error;
        return takeFirst(state.spare);
    }

    void push(Ptr job) {
        Slot* slot = add({std::move(job), false});
        workers_[turn_++ % workers_.size()]->async([state = state_, slot] { state->workOn(*slot); });
    }
    void pushFinished(Ptr job) { add({std::move(job), true}); }  // one that needs no work

    void end() {  // nothing more is pushed
        Lock lock(state_->mutex);
        state_->ended = true;
        state_->firstFinished.notifyAll();
    }

    Result<Ptr> pop() {  // nullptr at the end
        State& state = *state_;
        Lock lock(state.mutex);
        state.firstFinished.wait(
            lock, [&] { return state.error || (state.order.empty() ? state.ended : state.order.front().finished); });
        if (state.error) return state.error;
        return state.order.empty() ? nullptr : takeFirst(state.order).job;
    }

    void give(Ptr job) {
        Lock lock(state_->mutex);
        state_->spare.push_front(std::move(job));  // its memory is still in the cache
        // Waking costs about as much as filling a job, so a producer who had to wait gets several.
        if (state_->spare.size() >= sparesWorthWaking_) state_->hasSpare.notifyOne();
    }

    void fail(const Error& error) { state_->fail(error); }  // the first error counts

private:
    using Lock = std::unique_lock<std::mutex>;

    struct Slot {
        Ptr job;
        bool finished;
    };

    struct State {
        State(Engine& engine, Work work) : work(std::move(work)), hasSpare(engine), firstFinished(engine) {}

        void workOn(Slot& slot) {
            if (const auto worked = work(*slot.job); !worked) return fail(worked.error());
            Lock lock(mutex);
            slot.finished = true;
            if (&slot == &order.front()) firstFinished.notifyOne();
        }

        void fail(const Error& cause) {
            Lock lock(mutex);
            if (!error) error = cause;
            hasSpare.notifyAll();
            firstFinished.notifyAll();
        }

        const Work work;
        std::mutex mutex;
        Condition hasSpare, firstFinished;
        std::deque<Ptr> spare;
        std::deque<Slot> order;  // a deque leaves the other slots where they are
        bool ended = false;
        Error error;
    };

    static auto takeFirst(auto& line) {
        auto first = std::move(line.front());
        line.pop_front();
        return first;
    }

    Slot* add(Slot slot) {
        Lock lock(state_->mutex);
        Slot& added = state_->order.emplace_back(std::move(slot));
        if (state_->order.front().finished) state_->firstFinished.notifyOne();
        return &added;
    }

    const std::shared_ptr<State> state_;
    const std::size_t sparesWorthWaking_;
    std::vector<std::shared_ptr<Queue>> workers_;
    std::size_t turn_ = 0;
};
