#pragma once

#include <functional>
#include <mutex>

#include "platform/values/Error.h"

namespace kondu {

class Connection;
struct Interface;

// What the IPC layer itself can fail with.
inline constexpr std::string_view errorDomain = "Kondu";
enum class Failure {
    interrupted = 1,  // the service was lost; the next call connects again
    invalid,          // the connection has ended for good
    unanswered,       // the receiver let go of the reply
    badCall,          // no such object or method, or arguments that do not fit
    badReply,
    tooLarge,  // above the limits of a frame
    timedOut,
    nonsense,  // the peer broke the protocol
    overrun,   // the peer does not read
};
Error makeError(Failure failure, std::string_view detail = {});
bool isFailure(const Error& error, Failure failure);

struct Answer {
    Error error;  // the call itself failed; the method's own error lies among the results
    Array results;
};

// Answers one call, once, from any thread. Copies are the same reply: with broadcast or replay the first answer wins
// and the rest are dropped. When the last copy dies unanswered the call fails. An empty one takes no answer.
class Replier {
public:
    Replier() = default;
    explicit Replier(std::function<void(Answer)> handler, std::function<void()> abandoned = {});

    explicit operator bool() const { return state_ != nullptr; }
    void operator()(Array results) const { answer({{}, std::move(results)}); }
    void fail(Error error) const { answer({std::move(error), {}}); }
    void answer(Answer answer) const;
    void abandon() const;  // the caller's program has ended: its handler must never run

private:
    struct State;
    std::shared_ptr<State> state_;
};

// One call as plain data: it can be queued, changed, copied and replayed.
struct Call {
    std::string method;
    Array arguments;
    Replier reply;                           // empty for a one-way call
    std::shared_ptr<Connection> connection;  // over which it came; Connection::current() wherever it is run later
};

// Whatever takes calls: a local object, a remote one, a queue of calls, a broadcast, a filter. In a Value it crosses a
// connection as a proxy and comes back as itself; the other side keeps it alive.
class Target : public Object, public std::enable_shared_from_this<Target> {
public:
    virtual void receive(Call call) = 0;

    // The object of that interface behind this target, or else a proxy: the same one as long as somebody holds it.
    virtual std::shared_ptr<void> objectOf(const Interface& interface);
    // Equal for targets that stand for the same thing.
    virtual std::pair<const void*, const Interface*> identity() const { return {this, nullptr}; }

private:
    std::mutex proxyMutex_;
    const Interface* proxyInterface_ = nullptr;
    std::weak_ptr<void> proxy_;
};

// A filter, a queue or a recorder as a target.
std::shared_ptr<Target> makeTarget(std::function<void(Call)> receive);
std::shared_ptr<Target> makeBroadcast(std::vector<std::shared_ptr<Target>> targets);

// A dictionary message. It may be kept and answered much later, from any thread; when its last copy dies unanswered
// a sender who waits for a reply is told so.
struct Message {
    Dictionary body;
    Replier replier;  // empty when the sender wants no reply

    void reply(Dictionary answer) const;
};

}  // namespace kondu
