#pragma once

#include "platform/crypto/SecureBytes.h"
#include "platform/ether/Client.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"

namespace wifi {

// Joins one network at a time, and keeps the fact `wifi-network` true to that. Lives on the radio's queue.
class Station {
public:
    using Done = std::function<void(Error)>;

    // An access point that has just come up may be heard of a moment later.
    static constexpr int searches = 4;
    static constexpr Duration searchPause = 500ms, joinTimeMax = 15s;

    explicit Station(std::shared_ptr<Queue> queue);

    void forgetNetwork();  // unless it is on one: a join does not outlast its program, nor one that a full disk kept
    void join(std::string name, const std::string& key, Done done);
    Error leave();

private:
    void search();
    void received(const ether::Frame& frame);
    void joined();
    void end(const Error& why);

    const std::shared_ptr<Queue> queue_;
    std::string name_;
    SecureBytes key_;
    Done done_;  // until it has joined
    int searchesLeft_ = 0;
    Subscription transaction_;
    std::optional<ether::Client> client_;
    Timer nextSearch_, deadline_;
};

}  // namespace wifi
