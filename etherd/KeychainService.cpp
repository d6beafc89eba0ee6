#include "etherd/KeychainService.h"

#include <algorithm>

#include "etherd/EtherdLog.h"

namespace etherd {

Result<std::unique_ptr<Service>> KeychainService::open(Neighbourhood& neighbourhood) {
    return std::make_unique<KeychainService>(neighbourhood,
                                             TRY(SyncedItems::open(neighbourhood.storage, neighbourhood.random)));
}

KeychainService::KeychainService(Neighbourhood& neighbourhood, SyncedItems items)
    : neighbourhood_(neighbourhood), items_(std::move(items)) {}

void KeychainService::received(Caller& caller, const Frame& frame) {
    auto exchange = frame.as<Exchange>();
    if (!exchange) return;
    awaitingNudge_[caller.number] = &caller;
    if (!hasRoute(caller.device, exchange->position)) return caller.send(Answer{Answer::Outcome::noRoute});
    exchange->position.accountID.clear();  // a new account server gives the same name another one
    if (const auto looked =
            items_.renewIfIncomplete(caller.device, exchange->position, neighbourhood_.random.uuid().text());
        !looked)
        return fail(caller, looked.error());
    if (exchange->position.epoch != items_.epoch())
        return caller.send(Answer{Answer::Outcome::otherEpoch, items_.epoch()});

    Round round{caller.device, *exchange, {Answer::Outcome::served, items_.epoch()}};
    if (const auto served = items_.transaction([&] { return serve(round); }); !served)
        return fail(caller, served.error());
    caller.send(round.answer);
    announce(round);
}

void KeychainService::fail(Caller& caller, const Error& error) {
    etherdLog.error("The keychain of %{public}s cannot be synced: %{public}@", caller.device, error);
    caller.send(Answer{Answer::Outcome::failed});
}

void KeychainService::left(Caller& caller) { awaitingNudge_.erase(caller.number); }

void KeychainService::layoutChanged() {
    const std::vector<Member> before = std::exchange(members_, membersNow());
    if (members_ != before) nudge([](const DeviceID&) { return true; });
}

std::vector<KeychainService::Member> KeychainService::membersNow() const {
    const ether::Layout& layout = neighbourhood_.layout;
    std::vector<Member> members;
    for (const ether::Resident& resident : layout.residents) {
        const ether::DeviceInfo& info = resident.info;
        members.push_back({info.id, info.account, info.accountID, layout.isOnline(info.id, id)});
    }
    return members;
}

void KeychainService::forget(const DeviceID& device) {
    if (const auto forgotten = items_.forget(device); !forgotten)
        etherdLog.error("The keychain's sync cannot forget %{public}s: %{public}@", device, forgotten.error());
}

bool KeychainService::hasRoute(const DeviceID& device, const keychain::Position& position) const {
    const ether::Layout& layout = neighbourhood_.layout;
    return layout.isOnline(device, id) &&
           layout.find(device)->info.sharesAccountWith({.account = position.account, .accountID = position.accountID});
}

Result<void> KeychainService::serve(Round& round) {
    const keychain::Position& position = round.exchange.position;
    round.moved = TRY(items_.positionOf(round.device)) != position;
    if (round.moved) TRY(items_.setPosition(round.device, position));
    round.answer.upTo = position.applied;
    if (round.exchange.unlocked) {
        TRY(takeChanges(round));
        TRY(giveChanges(round));
        if (round.tookChange) TRY(items_.dropSurplusDeletions(position));
    }
    TRY(items_.setTold(round.device, round.answer.upTo));
    return describePeers(round);
}

Result<void> KeychainService::takeChanges(Round& round) {
    using enum SyncedItems::Verdict;
    for (const keychain::Change& change : round.exchange.changes) {
        const auto verdict = TRY(items_.offer(round.exchange.position, round.device, change));
        auto& keys = verdict == refused ? round.answer.refused : verdict == outdated ? round.outdated : round.inStep;
        keys.push_back(change.key);
        round.tookChange |= verdict == taken;
    }
    return {};
}

Result<void> KeychainService::giveChanges(Round& round) {
    keychain::Position position = round.exchange.position;
    // A device that offers an outdated version of what it has passed already gets the later one again.
    for (const Bytes& key : round.outdated)
        position.applied = std::min(position.applied, TRY(items_.find(position, key))->number - 1);

    keychain::Batch batch;
    round.answer.upTo = TRY(items_.latest(position));
    TRY(items_.eachUnapplied(position, [&](SyncedItems::Stored stored) {
        if (std::ranges::count(round.inStep, stored.change.key)) return true;
        round.senders.push_back(stored.sender);
        batch.add(std::move(stored.change));
        if (batch.isFull()) round.answer.upTo = stored.number;
        return !batch.isFull();
    }));
    round.answer.changes = std::move(batch.changes);
    return {};
}

Result<void> KeychainService::describePeers(Round& round) {
    for (const ether::Resident& resident : neighbourhood_.layout.residents) {
        const DeviceID& peer = resident.info.id;
        if (!neighbourhood_.layout.areOwn(round.device, peer)) continue;
        const std::optional<keychain::Position> theirs = TRY(items_.positionOf(peer));
        if (!theirs || theirs->account != resident.info.account) continue;
        round.answer.peers.push_back({peer, theirs->viewsOff, TRY(items_.hasUnapplied(*theirs, round.device)),
                                      TRY(items_.hasUnapplied(round.exchange.position, peer))});
    }
    return {};
}

void KeychainService::announce(const Round& round) {
    for (std::size_t index = 0; index < round.senders.size(); ++index) {
        const keychain::Change& change = round.answer.changes[index];
        neighbourhood_.carried({id, round.senders[index], round.device, change.view,
                                change.deleted ? "deletion" : "item", change.content, Passage::Payload::secret});
    }
    if (!round.tookChange && !round.moved) return;
    // A change may also have made room for one of the device's own that was refused.
    nudge([&](const DeviceID& device) {
        return device == round.device ? round.tookChange : neighbourhood_.layout.areOwn(device, round.device);
    });
}

void KeychainService::nudge(const std::function<bool(const DeviceID&)>& concerns) {
    std::erase_if(awaitingNudge_, [&](const auto& entry) {
        if (!concerns(entry.second->device)) return false;
        entry.second->send(ether::keychainSync::Nudge{});
        return true;
    });
}

}  // namespace etherd
