#pragma once

#include <atomic>
#include <map>

#include "platform/ether/Client.h"
#include "platform/ether/FrameStream.h"
#include "platform/ether/LineMessages.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"

namespace ether {

// What a Client and its line share. The line only posts to it.
struct Client::Channel : std::enable_shared_from_this<Channel> {
    Channel(ServiceID service, std::uint32_t number, std::shared_ptr<Queue> queue, Handlers handlers)
        : service(service), number(number), queue(std::move(queue)), handlers(std::move(handlers)) {}

    void post(std::function<void(Channel&)> task);  // runs on its queue, unless the client has gone

    const ServiceID service;
    const std::uint32_t number;
    const std::shared_ptr<Queue> queue;
    const Handlers handlers;
    std::weak_ptr<FrameStream> line;  // the one that the client has been told of
    bool connected = false;
    std::atomic<bool> closed = false;
};

// A line to etherd through all its losses: opens for the first client, closes after the last, and hands each frame to
// the client of its channel. For any thread; it works on a queue of its own.
class ProgramLine : public std::enable_shared_from_this<ProgramLine> {
public:
    static constexpr Duration retryDelayMin = 100ms, retryDelayMax = 30s;

    // Without a speaker it is the running program's device's. A program whose clients all live on one queue saves a
    // change of thread for each frame by naming it.
    explicit ProgramLine(std::optional<DeviceInfo> speaker = std::nullopt, std::shared_ptr<Queue> queue = nullptr);

    std::uint32_t newChannelNumber() { return ++lastChannel_; }
    void add(const std::shared_ptr<Client::Channel>& channel);
    void remove(std::uint32_t channel);

private:
    void connect();
    void describe();
    void received(Frame frame);
    void lost(const Error& error);
    void hangUp();
    void tellConnected(const std::weak_ptr<Client::Channel>& channel) const;

    const std::optional<DeviceInfo> speaker_;
    const std::shared_ptr<Queue> queue_;
    std::atomic<std::uint32_t> lastChannel_ = 0;

    std::map<std::uint32_t, std::weak_ptr<Client::Channel>> channels_;
    std::shared_ptr<FrameStream> line_;
    std::uint64_t attempt_ = 0;                                        // numbers line_
    std::map<std::uint64_t, std::shared_ptr<FrameStream>> finishing_;  // earlier ones whose last words are under way
    bool welcomed_ = false, wasRefused_ = false;
    std::optional<Hello> described_;
    Subscription facts_;
    Duration retryDelay_ = retryDelayMin;
    std::optional<Timer> retry_;
};

}  // namespace ether
