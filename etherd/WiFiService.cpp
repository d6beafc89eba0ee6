#include "etherd/WiFiService.h"

#include "platform/wifi/NetworkKey.h"

namespace etherd {

namespace joining = ether::joining;

void WiFiService::received(Caller& caller, const Frame& frame) {
    if (const auto offer = frame.as<joining::Offer>()) {
        if (offer->name.size() <= kWiFiNameSizeMax) accessPoints_[caller.number] = {&caller, offer->name};
        return;
    }
    if (const auto wanted = frame.as<joining::Join>()) return begin(caller, wanted->name);

    const auto found = joins_.find(frame.fields.get("join", joining::Number{0}));
    if (found == joins_.end()) return;
    Join& join = found->second;
    if (&caller == join.host) {
        pass(frame.as<joining::Answer>(), join, Stage::answered, caller, *join.accessPoint);
    } else if (&caller == join.accessPoint) {
        pass(frame.as<joining::Challenge>(), join, Stage::challenged, caller, *join.host);
        pass(frame.as<joining::Joined>(), join, Stage::joined, caller, *join.host);
        if (const auto ended = frame.as<joining::Ended>())
            endWhere([&](const Join& each) { return &each == &join; },
                     ended->code == posix::accessDenied ? posix::accessDenied : posix::connectionReset, &caller);
    }
}

// Each step is carried once, in its turn.
template <class Step>
void WiFiService::pass(const std::optional<Step>& step, Join& join, Stage reached, const Caller& from,
                       const Caller& to) {
    constexpr const char* names[] = {"asked", "challenge", "answer", "joined"};
    const int number = static_cast<int>(reached);
    if (!step || static_cast<int>(join.stage) != number - 1 || step->data.size() > joining::proofSize) return;
    join.stage = reached;
    to.send(*step);
    neighbourhood_.carried({id, from.device, to.device, join.name, names[number], step->data});
}

// Of several with that name the user's own, and then the closest.
Caller* WiFiService::accessPointFor(const DeviceID& host, const std::string& name) const {
    const ether::Layout& layout = neighbourhood_.layout;
    const auto rank = [&](const Caller& each) {
        return std::pair(!layout.areOwn(host, each.device), layout.metresBetween(host, each.device));
    };
    Caller* best = nullptr;
    for (const auto& [number, each] : accessPoints_)
        if (each.name == name && layout.areInWiFiReach(host, each.caller->device, id))
            if (!best || rank(*each.caller) < rank(*best)) best = each.caller;
    return best;
}

void WiFiService::begin(Caller& host, const std::string& name) {
    endWhere([&](const Join& join) { return join.host == &host; }, posix::connectionReset, &host);
    Caller* accessPoint = accessPointFor(host.device, name);
    if (!accessPoint) return host.send(joining::Ended{0, posix::networkUnreachable});

    std::size_t all = 0, fromHost = 0;
    for (const auto& [number, join] : joins_) {
        if (join.accessPoint != accessPoint) continue;
        ++all;
        fromHost += join.host->device == host.device;
    }
    if (all >= joinsToAccessPointMax || fromHost >= joinsFromOneDeviceMax || accessPoint->isBehind())
        return host.send(joining::Ended{0, posix::noBuffers});
    joins_.emplace(++lastJoin_, Join{&host, accessPoint, name});
    accessPoint->send(joining::Asked{lastJoin_});
}

void WiFiService::left(Caller& caller) {
    accessPoints_.erase(caller.number);
    endWhere([&](const Join& join) { return join.host == &caller || join.accessPoint == &caller; },
             posix::connectionReset, &caller);
}

void WiFiService::layoutChanged() {
    const ether::Layout& layout = neighbourhood_.layout;
    endWhere([&](const Join& join) { return !layout.areInWiFiReach(join.host->device, join.accessPoint->device, id); },
             posix::hostUnreachable);
}

void WiFiService::endWhere(const std::function<bool(const Join&)>& ends, int code, const Caller* except) {
    std::erase_if(joins_, [&](const auto& entry) {
        const auto& [number, join] = entry;
        if (!ends(join)) return false;
        for (const Caller* end : {join.host, join.accessPoint})
            if (end != except) end->send(joining::Ended{number, code});
        return true;
    });
}

}  // namespace etherd
