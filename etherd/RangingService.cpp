/*
 * Links two callers that have named each other's address, and carries questions and answers
 * between them. A caller's first valid Start makes its end in ends_; from then on its frames go to
 * the partner, or nowhere while it has none. Partners are set on both ends at once. An end that
 * meets an obstacle is removed and told so with Down, after which its caller has to start again.
 */
#include "etherd/RangingService.h"

#include "platform/wifi/LinkInformation.h"

namespace etherd {

namespace ranging = ether::ranging;

void RangingService::received(Caller& caller, const Frame& frame) {
    const auto known = ends_.find(caller.number);
    if (known != ends_.end()) {
        if (Caller* partner = known->second.partner) carry(caller, *partner, frame);
    } else if (const auto start = frame.as<ranging::Start>()) {
        const End fresh{&caller, ::wifi::linkAddressOf(caller.device), start->peerAddress};
        // Checked before it is stored, so a caller that is refused leaves no end behind and may
        // try again.
        if (const int code = obstacleFor(fresh)) return caller.send(ranging::Down{code});
        tryToJoin(ends_.emplace(caller.number, fresh).first->second);
    }
}

void RangingService::left(Caller& caller) {
    const auto gone = ends_.extract(caller.number);
    // Only the partner is told, as the caller itself has gone.
    if (gone && gone.mapped().partner) end(*gone.mapped().partner, posix::connectionReset);
}

void RangingService::layoutChanged() {
    // Gathered first, because end removes entries from the map that is being walked. Both ends of
    // a link are also judged before either is removed.
    std::vector<std::pair<const Caller*, int>> lost;
    for (const auto& [number, each] : ends_)
        if (const int code = obstacleFor(each)) lost.emplace_back(each.caller, code);
    for (const auto& [caller, code] : lost) end(*caller, code);
    for (auto& [number, each] : ends_) tryToJoin(each);
}

// What holds for one end of a link that is up also ends the other.
int RangingService::obstacleFor(const End& end) const {
    const ether::Layout& layout = neighbourhood_.layout;
    const ether::Resident* resident = layout.find(end.caller->device);
    if (end.peerAddress.size() != ::wifi::linkAddressSize) return posix::invalidArgument;
    if (!resident || !resident->info.wifi) return posix::networkDown;
    // An end that still waits has no partner to lose, so only the checks above can stop it.
    const bool hasLostPartner = end.partner && !layout.areNearOverWiFi(end.caller->device, end.partner->device, id);
    return hasLostPartner ? posix::hostUnreachable : 0;
}

void RangingService::tryToJoin(End& end) {
    if (end.partner) return;
    for (auto& [number, other] : ends_) {
        // The addresses must match crosswise: an end at address 1 that names 2 fits one at address
        // 2 that names 1. The first free one in reach is taken; if there is none, the end waits
        // for a change of layout.
        if (other.partner || other.address != end.peerAddress || other.peerAddress != end.address) continue;
        if (!neighbourhood_.layout.areNearOverWiFi(end.caller->device, other.caller->device, id)) continue;
        end.partner = other.caller;
        other.partner = end.caller;
        for (const End* each : {&other, &end})
            each->caller->send(ranging::Up{each->caller->device, each->partner->device});
        return;
    }
}

void RangingService::carry(const Caller& from, Caller& to, const Frame& frame) {
    // A frame for a partner that is behind is dropped and not kept for later.
    if (to.isBehind()) return;
    if (const auto question = frame.as<ranging::Question>()) {
        if (question->challenge.size() != ranging::challengeSize) return;
        to.send(*question);
        neighbourhood_.carried({id, from.device, to.device, "", "question", question->challenge});
    } else if (const auto answer = frame.as<ranging::Answer>()) {
        if (answer->proof.size() != ranging::proofSize) return;
        // Made anew from the proof alone, so the distance is the layout's and not one that the
        // sender has put in.
        to.send(ranging::Answer{answer->proof, neighbourhood_.layout.metresBetween(from.device, to.device)});
        neighbourhood_.carried({id, from.device, to.device, "", "answer", answer->proof});
    }
}

void RangingService::end(const Caller& caller, int code) {
    // Removes this end only; whoever calls this must see to the partner's end as well.
    ends_.erase(caller.number);
    caller.send(ranging::Down{code});
}

}  // namespace etherd
