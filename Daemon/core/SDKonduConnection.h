#pragma once

#include <map>

#include "platform/kondu/Call.h"
#include "platform/kondu/Peer.h"
#include "platform/log/Log.h"
#include "platform/queues/Lifetime.h"

class SDKonduServer;

inline constexpr Log gLogCategory_SDKonduConnection{"SDKonduConnection"};

// One client of the client service: the gate that each of its requests passes, and all that it holds in the daemon.
// Lives on the service's queue; owned by the service until the client has gone.
class SDKonduConnection {
public:
    SDKonduConnection(SDKonduServer& server, kondu::Peer peer) : server(server), peer(std::move(peer)) {}

    void receive(kondu::Call call);

    // Keeps something in force until the client has gone.
    bool holds(std::string_view name) const { return held_.contains(name); }
    void hold(std::string name, Subscription claim) { held_[std::move(name)] = std::move(claim); }

    SDKonduServer& server;
    const kondu::Peer peer;

private:
    std::map<std::string, Subscription, std::less<>> held_;
};
