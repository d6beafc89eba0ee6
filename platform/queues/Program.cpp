/*
 * Keeps a program's queues, shared objects and exit flushes in one State, with a mutex for the
 * objects and another for the rest. An object is built once per type while other threads that ask
 * for it wait. exit() runs the flushes, calls the exit handler and then halts; halt() closes the
 * live queues and tells ProgramEnd, which wakes waiting tasks. The destructor halts first, then
 * waits for running tasks, and frees the objects last, because those tasks may still use them.
 */
#include "platform/queues/Program.h"

#include <algorithm>
#include <map>
#include <optional>
#include <thread>

#include "platform/queues/Device.h"
#include "platform/queues/ProgramEnd.h"
#include "platform/queues/Semaphore.h"
#include "platform/values/HiddenMutex.h"

namespace {
constexpr Duration awaitFlushesMax = 2s;
}

struct Program::State {
    struct Flush {
        std::shared_ptr<Queue> queue;
        Task task;
    };
    struct Slot {
        std::type_index type;
        Erased object;
    };

    State(Engine& engine, ExitHandler exited) : built(engine), exited(std::move(exited)) {}

    Erased find(std::type_index type) {
        std::unique_lock lock(objectsMutex);
        const auto slot = std::ranges::find(objects, type, &Slot::type);
        // This copy keeps the object alive once the lock is released, even if a store replaces it
        // meanwhile.
        const Erased object = slot == objects.end() ? nullptr : slot->object;
        lock.unlock();
        takeThrough(object.get());
        return object;
    }

    // A replacement takes over the slot of the earlier object, and with it the place in the order
    // of freeing.
    void store(std::type_index type, Erased object) {
        giveThrough(object.get());
        const std::lock_guard lock(objectsMutex);
        const auto slot = std::ranges::find(objects, type, &Slot::type);
        if (slot == objects.end())
            objects.push_back({type, std::move(object)});
        else
            slot->object.swap(object);  // the earlier one is freed after the lock
    }

    // Removes the slot and hands the object out, so that its destructor runs without the lock and
    // may look up other objects.
    std::optional<Erased> takeNewest() {
        const std::lock_guard lock(objectsMutex);
        if (objects.empty()) return {};
        Erased newest = std::move(objects.back().object);
        objects.pop_back();
        return newest;
    }

    // Returns strong pointers, so that callers can close or wait for the queues without holding
    // the mutex.
    std::vector<std::shared_ptr<Queue>> liveQueues() {
        std::lock_guard lock(mutex);
        std::vector<std::shared_ptr<Queue>> live;
        for (const auto& weak : queues)
            if (auto queue = weak.lock()) live.push_back(std::move(queue));
        return live;
    }

    void runFlush(std::uint64_t number) {
        std::unique_lock lock(mutex);
        // Taken out under the lock, a flush runs at most once, and not at all if it was withdrawn
        // before. It runs unlocked because it may withdraw others.
        const auto flush = flushes.extract(number);
        lock.unlock();
        if (flush) flush.mapped().task();
    }

    HiddenMutex objectsMutex;
    std::vector<Slot> objects;  // oldest first

    std::mutex mutex;
    // Types under construction and the threads that build them, which tells a constructor asking
    // for its own object from another thread that just has to wait.
    std::map<std::type_index, std::thread::id> building;
    Condition built;
    std::vector<std::weak_ptr<Queue>> queues;
    std::map<std::uint64_t, Flush> flushes;
    std::uint64_t lastFlush = 0;
    ExitHandler exited;
    bool exiting = false;
    std::atomic<bool> ended = false;
};

Device& Device::current() { return Program::current().device; }

// `state_` is declared before `mainQueue` and must stay so, because adopt() already uses it.
Program::Program(Device& device, std::string name, ExitHandler exited, Engine* mainEngine)
    : device(device),
      engine(device.engine),
      name(std::move(name)),
      state_(std::make_shared<State>(engine, std::move(exited))),
      mainQueue(adopt(std::make_shared<Queue>(*this, mainEngine ? *mainEngine : engine, "main", nullptr))) {}

// An object may live on another queue than the main one, which frees it. So all tasks have returned by then.
Program::~Program() {
    // A hosted main queue gets its turns from the host's thread, so waiting for it here could last
    // for ever. The steps then run directly on the calling thread.
    const bool isHosted = mainQueue->engine.bindsToThread();
    const auto run = [&](const std::shared_ptr<Queue>& queue, const Task& task) {
        isHosted ? task() : queue->sync(task);
    };
    // On a new queue, since the end lifts a suspension of the main one. What it drops is destroyed as part of this
    // program.
    run(makeQueue("end"), [this] { halt(); });
    // The empty task returns only when the one that was running on that queue has.
    for (const auto& queue : state_->liveQueues())
        if (!queue->engine.bindsToThread()) queue->sync([] {});
    run(mainQueue, [this] {
        while (const auto newest = state_->takeNewest()) takeThrough(newest->get());
    });
}

Program& Program::current() {
    Program* program = currentOrNull();
    if (!program) fatal("there is no program off the queues");
    return *program;
}

Program* Program::currentOrNull() { return Queue::current() ? &Queue::current()->program : nullptr; }

std::shared_ptr<Queue> Program::makeQueue(std::string label, std::shared_ptr<Queue> target) {
    return adopt(std::make_shared<Queue>(*this, engine, std::move(label), std::move(target)));
}

std::shared_ptr<Queue> Program::adopt(std::shared_ptr<Queue> queue) {
    std::lock_guard lock(state_->mutex);
    auto& queues = state_->queues;
    // Expired entries are swept only when the vector would have to grow, so not every new queue
    // pays for a scan.
    if (queues.size() == queues.capacity()) std::erase_if(queues, [](const auto& weak) { return weak.expired(); });
    queues.push_back(queue);
    // halt() sets `ended` before it lists the queues under this mutex. A queue added at that
    // moment is therefore either in its list or closed here.
    if (state_->ended) queue->close();
    return queue;
}

// Each task gets a queue of its own, so none waits for another.
void Program::background(Task task) { makeQueue("background")->async(std::move(task)); }

Program::Erased Program::findOrBuild(std::type_index type, const std::function<Erased()>& build) {
    if (Erased object = state_->find(type)) return object;
    std::unique_lock lock(state_->mutex);
    const auto builder = state_->building.find(type);
    // Waiting here would be waiting for itself, so it aborts instead.
    if (builder != state_->building.end() && builder->second == std::this_thread::get_id())
        fatal(std::string("the constructor of a shared object asks for that object: ") + type.name());
    state_->built.wait(lock, [&] { return !state_->building.contains(type); });
    // The thread just waited for may have stored the object.
    if (Erased object = state_->find(type)) return object;

    state_->building[type] = std::this_thread::get_id();
    // The constructor may take long, ask for other shared objects or make queues, which needs this
    // mutex.
    lock.unlock();
    Erased object = build();
    // Stored before the type leaves `building`, else a waiter could wake, find nothing and build a
    // second one.
    state_->store(type, object);
    lock.lock();
    state_->building.erase(type);
    state_->built.notifyAll();
    return object;
}

void Program::store(std::type_index type, Erased object) { state_->store(type, std::move(object)); }

Program::Erased Program::lookUp(std::type_index type) const { return state_->find(type); }

void Program::exit(int status) {
    std::unique_lock lock(state_->mutex);
    if (std::exchange(state_->exiting, true) || state_->ended) return;
    std::vector<std::pair<std::uint64_t, std::shared_ptr<Queue>>> newestFirst;  // each may still be withdrawn
    // Numbers rise with each registration, so the map read backwards gives the newest first.
    for (auto flush = state_->flushes.rbegin(); flush != state_->flushes.rend(); ++flush)
        newestFirst.emplace_back(flush->first, flush->second.queue);
    lock.unlock();

    // One limit for all flushes: if the first of ten on a stuck queue uses up the 2 s, the other
    // nine have no time left to wait.
    const Instant limit = later(engine.now(), awaitFlushesMax);
    for (const auto& [number, queue] : newestFirst) {
        // The current queue cannot be waited for from within its own task, so its flushes run
        // right here.
        if (!queue || queue->isCurrent()) {
            state_->runFlush(number);
            continue;
        }
        const Semaphore done(engine);
        // Captures copies, since after a timeout this task may run when exit() has already
        // returned.
        queue->async([state = state_, number = number, done] {
            state->runFlush(number);
            done.signal();
        });
        done.wait(limit - engine.now());
    }
    if (state_->exited) state_->exited(status);
    halt();
}

Subscription Program::atExit(std::shared_ptr<Queue> queue, Task flush) {
    std::lock_guard lock(state_->mutex);
    const std::uint64_t number = ++state_->lastFlush;
    state_->flushes[number] = {std::move(queue), std::move(flush)};
    return Subscription([state = state_, number] {
        std::unique_lock lock(state->mutex);
        // Freed after the unlock, because what the flush has captured may have destructors that
        // need the mutex.
        const auto removed = state->flushes.extract(number);
        lock.unlock();
    });
}

void Program::halt() {
    // Only the first call goes on, so the queues are closed and the end is told once.
    if (state_->ended.exchange(true)) return;
    for (const auto& queue : state_->liveQueues()) queue->close();
    if (const auto end = find<ProgramEnd>()) end->tell();
}

bool Program::ended() const { return state_->ended; }
