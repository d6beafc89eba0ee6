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
        if (!mayEncrypt(from.caller->device, to.caller->device)) return from.caller->send(link::Stranger{number});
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
        else if (link.encrypted && !mayEncrypt(a, b))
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
    const auto found = std::ranges::find_if(listeners_, [&](const auto& entry) {
        const DeviceID& device = entry.second.caller->device;
        return entry.second.port == waiting.port && layout.bluetoothIDOf(device) == waiting.peer &&
               layout.areNear(asker.device, device, id);
    });
    if (found == listeners_.end() || found->second.caller->isBehind()) return false;

    Caller& listener = *found->second.caller;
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
    if (waiting.encrypted && !mayEncrypt(asker, called)) return posix::accessDenied;
    std::size_t all = 0, fromAsker = 0;
    for (const auto& [number, link] : links_) {
        if (link.listener.caller->device != called) continue;
        ++all;
        fromAsker += link.asker.caller->device == asker;
    }
    return all < linksToDeviceMax && fromAsker < linksFromOneDeviceMax ? 0 : posix::noBuffers;
}

bool LinkService::mayEncrypt(const DeviceID& a, const DeviceID& b) const {
    return neighbourhood_.layout.areOwn(a, b) || neighbourhood_.layout.arePaired(a, b);
}

void LinkService::end(link::Number number, int code, const Caller* except) {
    const auto ended = links_.extract(number);
    for (const End& end : {ended.mapped().asker, ended.mapped().listener})
        if (end.caller != except) end.caller->send(link::Ended{number, code});
}

}  // namespace etherd
