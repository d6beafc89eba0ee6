#pragma once

#include <any>

#include "platform/kondu/Interface.h"
#include "platform/kondu/Peer.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

class Stream;

namespace kondu {

class Session;
class ConnectionTable;
class LauncherLine;
class Turns;

// Carries calls and dictionary messages to one peer and back, in order. Its functions are for any thread; handlers,
// incoming calls and replies come on its queue, never from inside a call. Set the handlers, then resume().
//
// One that you made ends, without an event, with its last reference (a proxy from remote() is one). An accepted one is
// kept by the program until it is invalid. After `invalidated` it lets go of its handlers, its context and all
// exported objects, which breaks the usual cycles; so does the program's end.
class Connection : public std::enable_shared_from_this<Connection> {
public:
    // Connects at the first send, and again at the next one after each loss. The launcher starts the service.
    static std::shared_ptr<Connection> toService(std::string name, std::shared_ptr<Queue> queue);
    static std::shared_ptr<Connection> toEndpoint(Endpoint endpoint, std::shared_ptr<Queue> queue);
    static std::shared_ptr<Connection> current();  // during an incoming call or message, else nullptr
    ~Connection();

    std::function<void(Message)> message;
    // Sees each call before its object does; without it, `object->receive(call)`.
    std::function<void(std::shared_ptr<Target> object, Call call)> incoming;
    Task interrupted;                   // a named service was lost; after its messages and the failed replies
    Task invalidated;                   // once, last: by invalidate(), an unknown name, or the loss of any other peer
    Task terminationImminent;           // the launcher's word about this program
    std::function<void(Error)> failed;  // the peer is dropped for nonsense or for not reading; its loss follows
    std::any context;                   // the owner's

    // What the peer may call. Name the interface: exportObject<Transfers>(object).
    template <class T>
    void exportObject(std::type_identity_t<std::shared_ptr<T>> object) {
        exportTarget(targetOf<T>(std::move(object)));
    }
    void exportTarget(std::shared_ptr<Target> target);
    void setQueue(std::shared_ptr<Queue> queue);  // before resume()
    std::shared_ptr<Queue> queue() const;

    // Starts reading. So does any send on a connection that you made, and a barrier or a wait on any.
    void resume();
    // What was sent still leaves; what has not been handled is dropped. Also works before resume().
    void invalidate();
    bool isValid() const;

    const Peer& peer() const { return peer_; }  // of an accepted connection

    // What the peer exports. A call with a reply tells its failure there; `lost` hears of a one-way call that could
    // not be sent.
    template <class T>
    std::shared_ptr<T> remote(std::function<void(Error)> lost = {}) {
        return makeProxy<T>(remoteTarget(std::move(lost)));
    }
    std::shared_ptr<Target> remoteTarget(std::function<void(Error)> lost = {});
    // The same, but a call returns after its reply has run, on the caller's thread.
    template <class T>
    std::shared_ptr<T> synchronousRemote(Duration limit) {
        return makeProxy<T>(synchronousTarget(limit));
    }
    std::shared_ptr<Target> synchronousTarget(Duration limit);
    Answer callAndWait(const Call& call, Duration limit);  // also on the connection's own queue

    Error send(const Dictionary& body);  // answers why it could not be sent
    void send(const Dictionary& body, std::function<void(Result<Dictionary>)> replied);
    Result<Dictionary> sendAndWait(const Dictionary& body, Duration limit);

    // Runs on the queue when all that was sent before has left, or never will.
    void barrier(Task left);
    bool hasUnsent() const;

    // For a service that sends many small messages; before resume(). Those without a reply then leave together, when
    // the queue next gets its turn, and do not count as unsent until then.
    void gatherMessages();

    // For one whose service keeps state for it: cleared before resume(), sends fail after the first interruption.
    bool connectsAgain = true;

    // A send to a named service first waits, through the engine, while much is unsent and the service reads. Whoever
    // sends under a lock clears this before resume() and calls waitForRoom() outside it.
    bool sendsWaitForRoom = true;
    void waitForRoom();

    // Makes a connection the current one while it lives.
    class Current {
    public:
        explicit Current(Connection* connection);
        ~Current();

    private:
        Connection* const outer_;
    };

private:
    friend class Session;
    friend class ConnectionTable;
    friend class Listener;
    enum class Kind { toService, toEndpoint, accepted };

    Connection(Kind kind, std::shared_ptr<Queue> queue);
    static std::shared_ptr<Connection> accept(std::unique_ptr<Stream> stream, Peer peer, std::shared_ptr<Queue> queue);

    std::shared_ptr<Session> openSession();  // nullptr: invalid
    std::shared_ptr<Session> sessionToSendOn();
    void connectLocked();
    Error failAsInvalid(const Replier& reply);

    void handle(Message received);
    void handle(std::shared_ptr<Target> object, Call call);
    void sessionEnded(const Error& cause);
    void finish();
    void discard();
    template <class Function>
    void useHandlers(Function function);
    void dropHandlers();

    const Kind kind_;
    const std::shared_ptr<LauncherLine> line_;
    const std::weak_ptr<ConnectionTable> table_;
    const std::shared_ptr<Queue> readQueue_;
    const std::shared_ptr<Turns> turns_;
    std::string service_;
    Endpoint endpoint_;
    Peer peer_;

    mutable std::mutex mutex_;
    std::shared_ptr<Session> session_;
    std::shared_ptr<Target> exported_;
    Subscription termination_;
    int handlersInUse_ = 0;
    bool resumed_ = false, invalid_ = false, finished_ = false;
};

}  // namespace kondu
