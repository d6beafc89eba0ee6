#pragma once

#include <map>
#include <typeindex>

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

    // The client's one T, which ends with it; nullptr until a request puts one there.
    template <class T>
    std::shared_ptr<T> find() const {
        const auto found = objects_.find(typeid(T));
        return found == objects_.end() ? nullptr : std::static_pointer_cast<T>(found->second);
    }
    template <class T>
    void keep(std::shared_ptr<T> object) {
        objects_[typeid(T)] = std::move(object);
    }

    SDKonduServer& server;
    const kondu::Peer peer;

private:
    std::map<std::string, Subscription, std::less<>> held_;
    std::map<std::type_index, std::shared_ptr<void>> objects_;
};
