#pragma once

#include "Daemon/core/CoreRegistry.h"
#include "platform/kondu/Peer.h"
#include "vuvidir/SFCompanionProtocols.h"

// One client of the companion endpoint, with the objects that it was handed. Lives on the main queue, as do the calls
// on those objects, during which kondu::Connection::current() is the client's.
class SDConnectionManager final : public SFCompanionProtocol, public std::enable_shared_from_this<SDConnectionManager> {
public:
    static constexpr std::size_t objectsOfAKindMax = 16;  // for one process

    SDConnectionManager(std::shared_ptr<const CoreRegistry> registry, kondu::Peer client);

    void velmarAccountSignedIn(kondu::Reply<Error> reply) override;
    void velmarAccountSignedOut(kondu::Reply<Error> reply) override;
    void createServiceManagerWithReply(ObjectReply reply) override;
    void createHotspotSessionForClientProxy(std::shared_ptr<kondu::Target> clientProxy, ObjectReply reply) override;
    void createUnlockManagerWithReply(ObjectReply reply) override;

    void cleanUpConnections();  // the client has gone

private:
    struct Handed {
        CompanionRow::Kind kind;
        std::uint64_t number;
        CompanionRow::Object object;
        std::shared_ptr<kondu::Target> counted;
    };

    void create(CompanionRow::Kind kind, std::shared_ptr<kondu::Target> clientProxy, const ObjectReply& reply);

    const std::shared_ptr<const CoreRegistry> registry_;
    const kondu::Peer client_;
    const std::shared_ptr<Queue> queue_;
    std::vector<Handed> handed_;
    std::uint64_t lastNumber_ = 0;
};
