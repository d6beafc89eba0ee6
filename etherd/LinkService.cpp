#include "etherd/LinkService.h"

#include <algorithm>

#include "platform/bluetooth/Link.h"

namespace etherd {

namespace link = ether::link;

void LinkService::received(Caller& caller, const Frame& frame) {
    if (const auto listen = frame.as<link::Listen>()) {
        if (listen->port.size() > bluetooth::portSizeMax) return;
        listeners_[caller.number] = {&caller, listen->port};
        openWaiting();
    } else if (frame.as<link::StopListening>()) {
        listeners_.erase(caller.number);
        openWaiting();
    } else if (const auto connect = frame.as<link::Connect>()) {
        if (connect->port.size() > bluetooth::portSizeMax) return caller.send(link::Ended{0, posix::nameTooLong});
        waiting_.erase(caller.number);
        if (const Waiting waiting{*connect, &caller}; !tryToOpen(waiting)) waiting_.emplace(caller.number, waiting);
    } else if (const auto found = links_.find(frame.fields.get("link", link::Number{0})); found != links_.end()) {
        End &asker = found->second.asker, &listener = found->second.listener;
        if (asker.caller == &caller)
            handle(found->first, asker, listener, frame);
        else if (listener.caller == &caller)
            handle(found->first, listener, asker, frame);
    }
}

void LinkService::handle(link::Number number, End& from, End& to, const Frame& frame) {
    Link& link = links_.at(number);
    if (const auto packet = frame.as<link::Packet>()) {
        if (packet->data.size() > bluetooth::packetSizeMax || ++from.underWay > link::window)
            return end(number, posix::protocolError);
        to.caller->send(*packet);
        neighbourhood_.carried({id, from.caller->device, to.caller->device, link.port,
                                link.encrypted ? "encrypted" : "plain", packet->data,
                                link.encrypted ? Passage::Payload::secret : Passage::Payload::shown});
    } else if (const auto taken = frame.as<link::Taken>()) {
        if (taken->count == 0 || taken->count > to.underWay) return end(number, posix::protocolError);
        to.underWay -= taken->count;
        to.caller->send(*taken);
    } else if (frame.as<link::Encrypt>()) {
        if (!neighbourhood_.knowEachOther(from.caller->device, to.caller->device))
            return from.caller->send(link::Stranger{number});
        if (!std::exchange(link.encrypted, true)) to.caller->send(link::Encrypted{number});
        from.caller->send(link::Encrypted{number});
    } else if (const auto ended = frame.as<link::Ended>()) {
        end(number, ended->code ? posix::connectionReset : 0, from.caller);
    }
}

void LinkService::left(Caller& caller) {
    waiting_.erase(caller.number);
    std::vector<link::Number> lost;
    for (const auto& [number, link] : links_)
        if (link.asker.caller == &caller || link.listener.caller == &caller) lost.push_back(number);
    for (const link::Number number : lost) end(number, posix::connectionReset, &caller);
    if (listeners_.erase(caller.number)) openWaiting();
}

void LinkService::layoutChanged() {
    for (auto next = links_.begin(); next != links_.end();) {
        const auto& [number, link] = *next++;
        const DeviceID &a = link.asker.caller->device, &b = link.listener.caller->device;
        if (!neighbourhood_.layout.areNear(a, b, id))
            end(number, posix::hostUnreachable);
        else if (link.encrypted && !neighbourhood_.knowEachOther(a, b))
            end(number, posix::accessDenied);
    }
    openWaiting();
}

void LinkService::openWaiting() {
    std::erase_if(waiting_, [this](const auto& entry) { return tryToOpen(entry.second); });
}

// Answers whether the asker has got its answer.
bool LinkService::tryToOpen(const Waiting& waiting) {
    const ether::Layout& layout = neighbourhood_.layout;
    Caller& asker = *waiting.caller;
    const auto isMeant = [&](const Listener& each) {
        const DeviceID& device = each.caller->device;
        return each.port == waiting.port && layout.bluetoothIDOf(device) == waiting.peer &&
               layout.areNear(asker.device, device, id) &&
               !neighbourhood_.isImpostor(device, waiting.peer, asker.device) &&
               !neighbourhood_.isImpostor(asker.device, layout.bluetoothIDOf(asker.device), device);
    };
    // Of several with one identifier the nearest, as the user has it beside him: identifiers can be copied.
    const auto metresTo = [&](const Listener& each) { return layout.metresBetween(asker.device, each.caller->device); };
    const Listener* found = nullptr;
    for (const auto& [number, each] : listeners_)
        if (isMeant(each) && (!found || metresTo(each) < metresTo(*found))) found = &each;
    if (!found || found->caller->isBehind()) return false;

    Caller& listener = *found->caller;
    if (const int code = obstacleFor(waiting, listener.device)) {
        asker.send(link::Ended{0, code});
        return true;
    }
    links_.emplace(++lastLink_, Link{{&asker}, {&listener}, waiting.port, waiting.encrypted});
    listener.send(link::Opened{lastLink_, layout.bluetoothIDOf(asker.device), waiting.encrypted});
    asker.send(link::Opened{lastLink_, waiting.peer, waiting.encrypted});
    return true;
}

int LinkService::obstacleFor(const Waiting& waiting, const DeviceID& called) const {
    const DeviceID& asker = waiting.caller->device;
    if (waiting.encrypted && !neighbourhood_.knowEachOther(asker, called)) return posix::accessDenied;
    std::size_t all = 0, fromAsker = 0;
    for (const auto& [number, link] : links_) {
        if (link.listener.caller->device != called) continue;
        ++all;
        fromAsker += link.asker.caller->device == asker;
    }
    return all < linksToDeviceMax && fromAsker < linksFromOneDeviceMax ? 0 : posix::noBuffers;
}

void LinkService::end(link::Number number, int code, const Caller* except) {
    const auto ended = links_.extract(number);
    for (const End& end : {ended.mapped().asker, ended.mapped().listener})
        if (end.caller != except) end.caller->send(link::Ended{number, code});
}

}  // namespace etherd
