#pragma once

#include <deque>
#include <map>

#include "platform/notices/DistributedCenter.h"
#include "platform/notices/NWDConnection.h"

// A program's side of its connection to notewaved. The daemon keeps nothing across a loss, so this holds all that has
// to be said again. For any thread; owned by the DistributedCenter.
class NoteClient : public std::enable_shared_from_this<NoteClient> {
public:
    using Token = std::uint64_t;

    explicit NoteClient(Program& program);
    ~NoteClient();

    Error post(Dictionary message);
    Error flush(Duration limit);
    Token add(const void* owner, DistributedCenter::Observation observation, DistributedCenter::Handler handler);
    void remove(Token token);
    void removeAllOf(const void* owner);
    void setSuspended(bool suspended);

private:
    struct Registration;
    using Lock = std::unique_lock<std::mutex>;

    std::shared_ptr<kondu::Connection> konduConnection();
    Dictionary registerMessage(Token token, const Registration& registration) const;
    Error holdLocked(Dictionary post);
    void remove(Lock& lock, const std::vector<Token>& tokens);
    void connectLocked();
    void connectionEnded();
    void deliver(Dictionary message);

    Program& program_;
    const std::shared_ptr<Queue> queue_;

    std::mutex mutex_;
    std::shared_ptr<NWDConnection> connection_;
    std::map<Token, std::shared_ptr<Registration>> registrations_;
    std::deque<Dictionary> heldPosts_;
    std::size_t heldSize_ = 0;
    Token lastToken_ = 0;
    bool suspended_ = false;
    Instant connectedAt_;
    Duration retryDelay_{};
    Queue::Delayed retry_ = 0;
    Subscription flushAtExit_;
};
