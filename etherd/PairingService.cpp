/*
 * Joins two callers that offer the same code and passes their steps on, and apart from that tells
 * devices what their peers claim about them. Offers are in sides_ by caller, and two sides that
 * have met point at each other, so they must be removed together, as withdraw does. Statements are
 * in speakers_ by device, and tellStates compares them with what was told before, to send only
 * what is new. A change of layout goes through both.
 */
#include "etherd/PairingService.h"

#include <algorithm>

namespace etherd {

namespace pairings = ether::pairings;

namespace {

const char* wordFor(::pairing::Stage stage) {
    using enum ::pairing::Stage;
    return stage == listed ? "listed" : stage == configuring ? "configuring" : stage == paired ? "paired" : "unknown";
}

}  // namespace

void PairingService::received(Caller& caller, const Frame& frame) {
    if (auto stated = frame.as<pairings::State>()) return state(caller, std::move(*stated));
    if (const auto offered = frame.as<pairings::Offer>()) return offer(caller, offered->code);
    if (const auto abort = frame.as<pairings::Abort>())
        return withdraw(caller, abort->reason.substr(0, pairings::Abort::reasonSizeMax));

    const auto step = frame.as<pairings::Step>();
    const auto side = sides_.find(caller.number);
    // A step from a caller that has met nobody is dropped.
    if (!step || side == sides_.end() || !side->second.other) return;
    const Caller& other = *side->second.other->caller;
    other.send(*step);
    neighbourhood_.carried({id, caller.device, other.device, "step", wordFor(step->stage)});
}

void PairingService::left(Caller& caller) {
    withdraw(caller, "the other device has gone");
    // Goes by the caller, so a newer channel of the same device keeps its statement. Telling the
    // states then clears what the peers were told of the one that left, and they hear it anew when
    // it is back.
    if (std::erase_if(speakers_, [&](const auto& entry) { return entry.second.caller == &caller; })) tellStates();
}

void PairingService::layoutChanged() {
    for (auto next = sides_.begin(); next != sides_.end();) {
        // A copy, since withdraw removes the entry while its caller is still needed.
        const Side side = next++->second;
        if (!side.other || areNear(*side.caller, *side.other->caller)) continue;
        const pairings::Abort abort{"the devices are out of each other's reach"};
        // Withdraw tells only the other side, so this one is told here.
        side.caller->send(abort);
        withdraw(*side.caller, abort.reason);
        // Two entries are gone, and next may have been one of them. Starting over comes to an end,
        // as each round leaves two fewer.
        next = sides_.begin();
    }
    tellStates();
}

bool PairingService::areNear(const Caller& a, const Caller& b) const {
    return neighbourhood_.layout.areNear(a.device, b.device, id);
}

// Also from afar: a watch that is sold must hear that it was unpaired.
bool PairingService::areInTouch(const Caller& a, const Caller& b) const {
    const ether::Layout& layout = neighbourhood_.layout;
    return areNear(a, b) || (layout.isOnline(a.device, id) && layout.isOnline(b.device, id));
}

void PairingService::state(const Caller& caller, pairings::State state) {
    const auto isTooLong = [](const DeviceID& device) { return device.size() > ether::deviceIDSizeMax; };
    // A statement beyond the bounds is ignored as a whole, and the one before it stays in force.
    if (std::max(state.claims.size(), state.peers.size()) > entriesMax || std::ranges::any_of(state.peers, isTooLong) ||
        std::ranges::any_of(state.claims, isTooLong, &pairings::Claim::peer))
        return;
    // It hears of its peers afresh, since what they have said before may matter to it only now.
    speakers_[caller.device] = {&caller, std::move(state)};
    tellStates();
}

void PairingService::tellStates() {
    for (auto& [device, speaker] : speakers_) {
        for (const DeviceID& peer : speaker.state.peers) {
            const auto other = speakers_.find(peer);
            if (other == speakers_.end() || !areInTouch(*speaker.caller, *other->second.caller)) {
                // Forgotten so that the peer's claims are sent again once the two are in touch,
                // even if they are the same.
                speaker.told.erase(peer);
                continue;
            }
            pairings::PeerState now{peer};
            for (const pairings::Claim& claim : other->second.state.claims)
                if (claim.peer == device) now.claims.push_back(claim);
            // An empty list is news as well: the peer has nothing of this device. Without the
            // check for contains, it would equal the fresh entry that the brackets make and would
            // not be sent the first time.
            if (speaker.told.contains(peer) && speaker.told[peer] == now.claims) continue;
            speaker.told[peer] = now.claims;
            speaker.caller->send(now);
        }
    }
}

void PairingService::offer(const Caller& caller, const Uuid& code) {
    if (sides_.contains(caller.number)) return;
    // Only one that still waits fits, and never one of the same device. A third caller with the
    // same code finds both sides taken and waits by itself.
    const auto waiting = std::ranges::find_if(sides_, [&](const auto& entry) {
        return entry.second.code == code && !entry.second.other && entry.second.caller->device != caller.device;
    });
    Side* const other = waiting == sides_.end() ? nullptr : &waiting->second;
    // Inserting into a map moves no entries, so the pointer to the other side stays good.
    Side& side = sides_.emplace(caller.number, Side{&caller, code, other}).first->second;
    if (!other) return;
    other->other = &side;
    // Both sides are linked by now, so layoutChanged finds them too far apart, sends each the
    // abort and removes them.
    if (!areNear(caller, *other->caller)) return layoutChanged();

    const Uuid pairingID = neighbourhood_.random.uuid();
    for (const Side* each : {&side, other})
        each->caller->send(pairings::Met{neighbourhood_.layout.find(each->other->caller->device)->info, pairingID});
}

void PairingService::withdraw(const Caller& caller, const std::string& reason) {
    // The extracted node keeps this side alive while its other is looked up. An offer that has met
    // nobody goes without a word.
    const auto side = sides_.extract(caller.number);
    if (!side || !side.mapped().other) return;
    const Caller& other = *side.mapped().other->caller;
    other.send(pairings::Abort{reason});
    sides_.erase(other.number);
}

}  // namespace etherd
