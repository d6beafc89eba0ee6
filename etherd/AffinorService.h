/*
 * Declares the ether's relay for link clients: who has registered for what, and which requests
 * still wait for an answer.
 */
#pragma once

#include "etherd/Neighbourhood.h"
#include "platform/affinor/AffinorMessages.h"

namespace etherd {

// Tells link clients of the own devices that are local, and carries their requests and responses. Stores nothing.
class AffinorService final : public Service {
public:
    static constexpr ServiceID id = ServiceID::affinor;
    static constexpr std::size_t registrationsMax = 256, openRequestsMax = 1024;  // of one client

    explicit AffinorService(Neighbourhood& neighbourhood) : neighbourhood_(neighbourhood) {}

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override;
    void layoutChanged() override;

private:
    struct Client {
        Caller* caller = nullptr;
        bool active = false;
        // Empty until the first list has been sent.
        std::optional<std::vector<AffinorDevice>> told;
        std::map<std::string, std::pair<std::int64_t, std::uint64_t>> registrations;  // time, then order of arrival
        // The number of entries in exchanges_ that have this client as asker; request() raises it
        // and drop() lowers it.
        std::size_t openRequests = 0;
    };
    struct Exchange {
        // Both pointers lead into clients_, whose entries stay where they are while others come
        // and go. left() ends a client's exchanges before it erases the client.
        Client* asker;
        const Client* responder;
        // The asker's own number for the request, unique at most within that client; the xid is
        // unique across the service.
        std::uint64_t ticket;
        std::string requestID;
        int linkType;
    };
    using Exchanges = std::map<std::uint64_t, Exchange>;  // by xid

    void request(Client& asker, const ether::affinor::Request& request);
    void respond(const Client& responder, const ether::affinor::Respond& respond);
    const Client* responderFor(const DeviceID& device, const std::string& requestID) const;
    void finish(Exchanges::iterator exchange, int status, Bytes content = {});
    void drop(Exchanges::iterator exchange);
    bool areLinked(const DeviceID& a, const DeviceID& b) const;
    void tellDevices();

    Neighbourhood& neighbourhood_;
    std::map<std::uint64_t, Client> clients_;
    Exchanges exchanges_;
    // Both are raised before use, so the first number given out is 1.
    std::uint64_t lastXID_ = 0, lastRegistration_ = 0;
};

}  // namespace etherd
