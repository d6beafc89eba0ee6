/*
 * Relays requests between clients on linked devices and tells active clients which devices those
 * are. A request becomes an exchange under a fresh xid and goes to the responder as Incoming; the
 * answer names the xid and returns to the asker under its own ticket. An exchange lasts until it
 * is answered or cancelled, or until a client leaves or the link is lost. Exchanges point into
 * clients_, so they have to go before their clients do.
 */
#include "etherd/AffinorService.h"

#include <algorithm>
#include <set>

namespace etherd {

namespace affinor = ether::affinor;

void AffinorService::received(Caller& caller, const Frame& frame) {
    Client& client = clients_[caller.number];
    // The other methods use this pointer without a check, so it is set before the frame is looked
    // at.
    client.caller = &caller;
    if (frame.as<affinor::Activate>()) {
        client.active = true;
        tellDevices();
    } else if (const auto wish = frame.as<affinor::Register>()) {
        // At the limit a known request ID can still be renewed: with 256 registered, a 257th is
        // ignored, but registering one of the 256 again takes effect.
        const bool hasRoom =
            client.registrations.size() < registrationsMax || client.registrations.contains(wish->requestID);
        if (hasRoom && wish->requestID.size() <= affinor::requestIDSizeMax)
            client.registrations[wish->requestID] = {wish->time, ++lastRegistration_};
    } else if (const auto asked = frame.as<affinor::Request>()) {
        request(client, *asked);
    } else if (const auto answer = frame.as<affinor::Respond>()) {
        respond(client, *answer);
    } else if (const auto cancel = frame.as<affinor::Cancel>()) {
        // Tickets are chosen by the askers, so two clients may use the same one; the asker has to
        // match too. The asker gets no response to a cancelled request.
        const auto found = std::ranges::find_if(exchanges_, [&](const auto& entry) {
            return entry.second.asker == &client && entry.second.ticket == cancel->ticket;
        });
        if (found != exchanges_.end()) drop(found);
    }
}

// Answers with the first status that applies, in the order of the checks. A refusal uses up an xid
// as well, but leaves no exchange behind.
void AffinorService::request(Client& asker, const affinor::Request& request) {
    const DeviceID& from = asker.caller->device;
    affinor::Stamp stamp{request.to, ++lastXID_};
    const auto refuse = [&](AffinorStatus status) {
        asker.caller->send(affinor::Response{request.ticket, stamp, status});
    };
    // An overlong ID is not echoed back to the asker.
    if (request.to.size() > ether::deviceIDSizeMax) stamp.sender.clear();
    // Has to precede the lookups below, whose results are used without a check for null.
    if (!areLinked(from, request.to)) return refuse(AffinorStatusUnreachable);

    const ether::Layout& layout = neighbourhood_.layout;
    const bool overWiFi = layout.find(from)->info.wifi && layout.find(request.to)->info.wifi && !request.forceBLE;
    stamp.linkType = overWiFi ? AffinorDataLinkTypeWiFi : AffinorDataLinkTypeBLE;
    if (request.content.size() > affinor::contentSizeMax) return refuse(AffinorStatusTooLarge);
    const Client* responder = responderFor(request.to, request.requestID);
    if (!responder) return refuse(AffinorStatusNoHandler);
    // A responder that is behind gets nothing more to queue; the asker hears at once that it is
    // busy.
    if (asker.openRequests >= openRequestsMax || responder->caller->isBehind()) return refuse(AffinorStatusBusy);

    ++asker.openRequests;
    exchanges_.emplace(stamp.xid, Exchange{&asker, responder, request.ticket, request.requestID, stamp.linkType});
    responder->caller->send(affinor::Incoming{{from, stamp.xid, stamp.linkType}, request.requestID, request.content});
    neighbourhood_.carried({id, from, request.to, request.requestID, "request", request.content});
}

// The latest registration wins, by time and then by arrival: of (5, 7) and (5, 9) the second is
// taken. Clients that have not activated are passed over, and null means that nobody handles the
// ID.
const AffinorService::Client* AffinorService::responderFor(const DeviceID& device, const std::string& requestID) const {
    const Client* latest = nullptr;
    for (const auto& [number, client] : clients_) {
        if (!client.active || client.caller->device != device || !client.registrations.contains(requestID)) continue;
        if (!latest || client.registrations.at(requestID) > latest->registrations.at(requestID)) latest = &client;
    }
    return latest;
}

void AffinorService::respond(const Client& responder, const affinor::Respond& respond) {
    const auto found = exchanges_.find(respond.xid);
    // An answer that comes after a cancel, or from a client that was not asked, is ignored.
    if (found == exchanges_.end() || found->second.responder != &responder) return;
    Caller& asker = *found->second.asker->caller;
    if (respond.content.size() > affinor::contentSizeMax) return finish(found, AffinorStatusTooLarge);
    // An asker that is behind gets the short status in place of the content, and the exchange ends
    // all the same.
    if (asker.isBehind()) return finish(found, AffinorStatusBusy);
    neighbourhood_.carried(
        {id, responder.caller->device, asker.device, found->second.requestID, "response", respond.content});
    finish(found, 0, respond.content);
}

// Answers the asker and ends the exchange. The names are references into the map's entry, so
// drop() comes last.
void AffinorService::finish(Exchanges::iterator found, int status, Bytes content) {
    const auto& [xid, exchange] = *found;
    exchange.asker->caller->send(affinor::Response{
        exchange.ticket, {exchange.responder->caller->device, xid, exchange.linkType}, status, std::move(content)});
    drop(found);
}

// Ends an exchange without a word to either side. Every removal goes through here, which keeps
// openRequests in step with exchanges_.
void AffinorService::drop(Exchanges::iterator exchange) {
    --exchange->second.asker->openRequests;
    exchanges_.erase(exchange);
}

void AffinorService::left(Caller& caller) {
    for (auto next = exchanges_.begin(); next != exchanges_.end();) {
        // Steps on before the entry may be erased; erasing from a map leaves the other iterators
        // valid.
        const auto exchange = next++;
        // With the asker gone there is nobody to answer. This is tested first, so a client that is
        // both asker and responder is sent nothing on its way out.
        if (exchange->second.asker->caller == &caller)
            drop(exchange);
        else if (exchange->second.responder->caller == &caller)
            finish(exchange, AffinorStatusUnreachable);
    }
    clients_.erase(caller.number);
    tellDevices();
}

void AffinorService::layoutChanged() {
    for (auto next = exchanges_.begin(); next != exchanges_.end();) {
        const auto exchange = next++;
        // An exchange whose link is lost ends now, so the asker need not wait for an answer that
        // could not come.
        if (!areLinked(exchange->second.asker->caller->device, exchange->second.responder->caller->device))
            finish(exchange, AffinorStatusUnreachable);
    }
    tellDevices();
}

bool AffinorService::areLinked(const DeviceID& a, const DeviceID& b) const {
    return neighbourhood_.layout.areOwn(a, b) && neighbourhood_.layout.areLocal(a, b, id);
}

// Lists a device only if one of its own clients is active and the two are linked. One client's
// activation or departure can therefore change the lists of the others, so all are worked out
// anew.
void AffinorService::tellDevices() {
    std::set<DeviceID> activated;
    for (const auto& [number, client] : clients_)
        if (client.active) activated.insert(client.caller->device);

    for (auto& [number, client] : clients_) {
        if (!client.active) continue;
        std::vector<AffinorDevice> devices;
        for (const ether::Resident& resident : neighbourhood_.layout.residents) {
            const ether::DeviceInfo& info = resident.info;
            if (activated.contains(info.id) && areLinked(client.caller->device, info.id))
                devices.push_back(
                    {info.id, info.id, info.bluetoothID, info.name, info.modelCode, Uuid::parse(info.dwelloraID)});
        }
        // Stores the new list and compares it with the old, so an unchanged one is not sent again.
        // At first `told` holds nothing, which differs even from an empty list, so a newly active
        // client always gets an answer.
        if (std::exchange(client.told, devices) != devices) client.caller->send(affinor::Devices{std::move(devices)});
    }
}

}  // namespace etherd
