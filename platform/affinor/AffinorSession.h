#pragma once

#include <map>

#include "platform/affinor/AffinorMessages.h"
#include "platform/ether/Client.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"

// What stands behind an AffinorLinkClient. It is held while it calls out, so that a callback may destroy the client.
// Lives on its queue.
class AffinorSession : public std::enable_shared_from_this<AffinorSession> {
public:
    using Completion = AffinorLinkClient::Completion;
    using ResponseHandler = AffinorLinkClient::ResponseHandler;
    using RequestHandler = AffinorLinkClient::RequestHandler;

    struct Handlers {
        AffinorLinkClient::DeviceHandler found, changed, lost;
        Task interrupted, invalidated;
    };

    explicit AffinorSession(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}

    void registerHandler(std::string requestID, RequestHandler handler);
    void activate(Completion completion);
    void send(ether::affinor::Request request, const ether::affinor::Content& content, Duration limit,
              ResponseHandler handler);
    void invalidate();
    void abandon();  // nothing more is called

    const std::vector<AffinorDevice>& devices() const { return devices_; }

    Handlers handlers;
    ether::DeviceID directPeer;

private:
    enum class State { created, activating, active, invalidated, abandoned };

    struct Registration {
        std::int64_t time;
        RequestHandler handler;
    };
    struct OpenRequest {
        ResponseHandler handler;
        std::optional<ether::affinor::Request> unsent;  // until activation has completed
        std::optional<Timer> deadline;
    };

    bool isOver() const { return state_ >= State::invalidated; }
    void later(std::function<void(AffinorSession&)> task);
    void followAccount();
    void connected();
    void received(const ether::Frame& frame);
    void disconnected();
    void adopt(std::vector<AffinorDevice> devices);
    void completeActivation();
    void transmit(const ether::affinor::Request& request);
    void finish(std::uint64_t ticket, ether::affinor::Content content);
    void failAll(AffinorStatus status);
    void serve(const ether::affinor::Incoming& incoming);
    void respond(std::uint64_t xid, const ether::affinor::Content& content);

    const std::shared_ptr<Queue> queue_;
    State state_ = State::created;
    Completion activated_;
    std::map<std::string, Registration> registrations_;
    std::vector<AffinorDevice> devices_;
    std::map<std::uint64_t, OpenRequest> requests_;  // by ticket
    std::uint64_t lastTicket_ = 0;
    std::optional<ether::Client> client_;  // while there is an account
    std::uint64_t connection_ = 0;         // counts those that have ended: an xid means something only within one
    bool wasConnected_ = false;
    Subscription account_;
};
