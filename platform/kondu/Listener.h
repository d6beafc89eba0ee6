#pragma once

#include "platform/kondu/Connection.h"

namespace kondu {

// Accepts connections, under a name that the program's manifest holds or at an endpoint that travels in messages.
// For any thread; its handlers come on its queue. Set them, then resume(). It listens as long as it is held; the
// connections that it has accepted outlive it.
class Listener : public std::enable_shared_from_this<Listener> {
public:
    static std::shared_ptr<Listener> named(std::string service, std::shared_ptr<Queue> queue);
    static std::shared_ptr<Listener> anonymous(std::shared_ptr<Queue> queue);
    ~Listener();

    // Sets the connection up and resumes it, or invalidates it to refuse. It starts out on the listener's queue.
    std::function<void(std::shared_ptr<Connection>)> accepted;
    Task invalidated;  // once, last: by invalidate(), or because the name is not this program's to serve

    void resume();
    void invalidate();

    // An anonymous listener's, from its creation; who connects before resume() waits.
    Endpoint endpoint() const { return endpoint_; }

private:
    Listener(std::string service, std::shared_ptr<Queue> queue);
    std::function<void(std::unique_ptr<Stream>, Peer)> acceptor();
    void deliverWaiting();

    const std::string service_;
    const std::shared_ptr<Queue> queue_;
    Endpoint endpoint_;

    std::mutex mutex_;
    Subscription listening_;
    std::vector<std::shared_ptr<Connection>> waiting_;
    bool resumed_ = false, invalid_ = false;
};

}  // namespace kondu
