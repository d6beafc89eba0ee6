#pragma once

#include <typeindex>

#include "platform/queues/Engine.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"

class Device;

// One running program of a device: its queues, its shared objects and its exit. Found through the running queue, so
// that one test process can hold many. Whoever starts it publishes what it needs from outside (log, line to the
// launcher, network). Callable from any thread.
class Program {
public:
    using ExitHandler = std::function<void(int status)>;

    // The main queue runs on `mainEngine` where one is given (a MainLoop), else on the device's like all others.
    Program(Device& device, std::string name, ExitHandler exited = {}, Engine* mainEngine = nullptr);
    // Drops all that is queued, waits for the tasks that are still running, and then frees the shared objects on the
    // main queue, the newest first.
    ~Program();

    static Program& current();  // aborts off the queues
    static Program* currentOrNull();

    // With a target, the tasks run as part of that queue's.
    std::shared_ptr<Queue> makeQueue(std::string label, std::shared_ptr<Queue> target = nullptr);
    // The concurrent global queue: runs the task beside all others.
    void background(Task task);

    // The program's one T. The first call builds it with T(), publishes it, and then calls its `published()` if it
    // has one: the place for whatever may ask for the object again. Aborts when T's constructor does that.
    template <class T>
    std::shared_ptr<T> shared() {
        bool built = false;
        auto object = std::static_pointer_cast<T>(findOrBuild(typeid(T), [&] {
            built = true;
            return std::make_shared<T>();
        }));
        if constexpr (requires { object->published(); })
            if (built) object->published();
        return object;
    }
    template <class T>
    void publish(std::type_identity_t<std::shared_ptr<T>> object) {  // replaces an earlier one
        store(typeid(T), std::move(object));
    }
    template <class T>
    std::shared_ptr<T> find() const {  // nullptr: neither built nor published
        return std::static_pointer_cast<T>(lookUp(typeid(T)));
    }

    // The one way to end. Runs what was registered to be flushed, the newest first, then ends the process without
    // static destructors. In tests it returns, and no further task of the program is begun: return after it.
    void exit(int status);
    // The flush runs on its queue, and without one on whichever thread ends the program. A queue that is stuck holds
    // the end up for two seconds, however many flushes wait for it.
    Subscription atExit(std::shared_ptr<Queue> queue, Task flush);
    // Ends the program as `kill -9` would: nothing is flushed, nobody is told.
    void halt();
    bool ended() const;

    Device& device;
    Engine& engine;
    const std::string name;

private:
    struct State;
    using Erased = std::shared_ptr<void>;

    Erased findOrBuild(std::type_index type, const std::function<Erased()>& build);
    void store(std::type_index type, Erased object);
    Erased lookUp(std::type_index type) const;
    std::shared_ptr<Queue> adopt(std::shared_ptr<Queue> queue);

    const std::shared_ptr<State> state_;

public:
    const std::shared_ptr<Queue> mainQueue;
};
