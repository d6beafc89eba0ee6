#include "etherd/MessageService.h"

#include <algorithm>

#include "platform/qdn/QDNMessage.h"
#include "platform/qdn/Topics.h"

namespace etherd {

namespace messages = ether::messages;
using ether::Outcome;
using Stage = ether::Letter::Stage;

namespace {

constexpr std::size_t lettersMax = 65536;
constexpr std::size_t laneLettersMax = 4096, laneBytesMax = 64 << 20;  // of one sender, receiver and topic
constexpr Duration closedMax = 1min;                                   // for a sender that never resumes
constexpr double reportsWaySeconds = 0.05;                             // taken off a time-out, so that a yes is in time

// The sender still waits for the outcome, so it may take the letter back.
bool isUnreported(const ether::Letter& letter) {
    return letter.stage == Stage::waiting && (letter.owesReport || (!letter.toAddress.empty() && !letter.uploaded));
}

bool isAddressee(const ether::Resident& resident, const ether::Letter& letter) {
    if (letter.topic == qdn::telephoneTopic) return resident.number == letter.toAddress;
    return resident.info.id != letter.from && resident.info.hasAddress(letter.toAddress);
}

// It waits only for a further device of somebody who has had it.
bool isSpare(const ether::Letter& letter) {
    return letter.stage == Stage::waiting && !letter.to.empty() && !letter.toAddress.empty() && !letter.isUnclaimed;
}

// Whether one more, of that size, may join those that wait like it.
bool fitsLane(const ether::Spool::Load& load, std::size_t size) {
    return load.letters < laneLettersMax && load.bytes + size <= laneBytesMax;
}

}  // namespace

Result<std::unique_ptr<Service>> MessageService::open(Neighbourhood& neighbourhood) {
    TRY(neighbourhood.directory.check());  // or whoever is not there now would count as nobody
    return std::make_unique<MessageService>(
        neighbourhood, TRY(ether::Spool::open(neighbourhood.storage, "messages", sql::Durability::late)));
}

MessageService::MessageService(Neighbourhood& neighbourhood, std::unique_ptr<ether::Spool> spool)
    : neighbourhood_(neighbourhood),
      spool_(std::move(spool)),
      offers_(neighbourhood, *spool_),
      expiry_(neighbourhood.queue, [this] { expire(); }) {
    spool_->recovered = [this] { recovered(); };
    adoptEarlierStore();
    expire();
    review();
}

void MessageService::recovered() {
    removeForGood(std::exchange(unremoved_, {}));
    std::set<DeviceID> forgotten;
    for (const auto& [serial, letter] : spool_->letters())
        for (const DeviceID& device : {letter.from, letter.to})
            if (neighbourhood_.directory.wasForgotten(device)) forgotten.insert(device);
    for (const DeviceID& device : forgotten) forget(device);
    expire();
    review();
}

void MessageService::received(Caller& caller, const Frame& frame) {
    if (const auto injected = frame.as<messages::Inject>(); injected && caller.device.empty())
        caller.send(messages::Injected{inject(*injected)});
    if (caller.device.empty()) return;

    if (const auto resumed = frame.as<messages::Resume>()) resume(caller, resumed->keys);
    if (auto submitted = frame.as<messages::Submit>()) submit(caller, std::move(*submitted));
    if (const auto settled = frame.as<messages::Settle>()) settle(caller.device, settled->keys);
    if (const auto question = frame.as<messages::LookUp>()) lookUp(caller, question->addresses);
    if (const auto receive = frame.as<messages::Receive>()) attach(caller, receive->held);
    if (const auto stored = frame.as<messages::Stored>()) judge(caller, *stored);
    if (const auto noRoom = frame.as<messages::NoRoom>()) refused(caller, *noRoom);
    if (const auto released = frame.as<messages::Released>()) letGo(caller.device, released->releases);
    offers_.proceed();
}

void MessageService::left(Caller& caller) {
    senders_.erase(caller.number);
    closed_.erase(caller.number);
    const auto [wasRecipient, successor] = offers_.detach(caller);
    if (successor) attach(*successor, {});
    if (wasRecipient) review();
}

void MessageService::forget(const DeviceID& device) {
    Changes changes;
    for (const auto& [serial, letter] : spool_->letters()) {
        if (letter.from == device && (isUnreported(letter) || letter.stage == Stage::reported))
            changes.remove(letter);
        else if (letter.to == device && !letter.isUnclaimed)
            end(letter, Outcome::unknownDestination, changes);
    }
    apply(std::move(changes));
}

std::set<DeviceID> MessageService::sendersOfWaiting() const {
    std::set<DeviceID> senders;
    for (const auto& [serial, letter] : spool_->letters())
        if (letter.stage == Stage::waiting) senders.insert(letter.from);
    return senders;
}

void MessageService::resume(Caller& sender, const std::vector<std::string>& keys) {
    senders_[sender.number] = &sender;
    closed_.erase(sender.number);
    const std::set<std::string> unfinished(keys.begin(), keys.end());
    std::set<std::string> known;
    std::vector<std::string> finished;
    for (const Letter* letter : spool_->where([&](const Letter& any) { return any.from == sender.device; })) {
        const bool isReport = letter->stage == Stage::reported;
        if (!unfinished.contains(letter->key)) {
            finished.push_back(letter->key);
            continue;
        }
        known.insert(letter->key);
        if (isReport) sender.send(messages::Report{letter->key, letter->outcome});
    }
    settle(sender.device, finished);
    sender.send(messages::Resumed{{{known.begin(), known.end()}}});
}

void MessageService::submit(Caller& sender, messages::Submit submitted) {
    senders_[sender.number] = &sender;
    const std::string key = submitted.envelope.key;
    if (!spool_->withKey(sender.device, key).empty()) return;

    const double timeout = submitted.timeoutSeconds > 0 ? std::min(submitted.timeoutSeconds, QDNMaxMessageTimeout) : 0;
    Letter letter{std::move(submitted.envelope)};
    letter.from = sender.device;
    letter.deadline = now().plusSeconds(timeout - std::min(timeout / 10, reportsWaySeconds));
    letter.owesReport = true;
    letter.uploaded = isSenderOnline(letter);
    if (letter.topic == qdn::telephoneTopic) {
        letter.fromAddress = neighbourhood_.layout.find(sender.device)->number;
        letter.wantsReceipt = false;
    }
    if (letter.toAddress.empty()) letter.fromAddress.clear();
    if (letter.identifier.empty()) letter.identifier = key;

    std::optional<Outcome> failure = timeout > 0 ? objectionTo(letter) : Outcome::timedOut;
    if (!failure) failure = takeInOrder(sender, std::move(letter), submitted.payload);
    if (failure) sender.send(messages::Report{key, *failure});
}

// Until one that found no room comes again, nothing later is taken.
std::optional<Outcome> MessageService::takeInOrder(const Caller& sender, Letter letter, ByteView payload) {
    std::map<std::string, Instant>& closed = closed_[sender.number];
    const std::string all, lane = letter.to + "\n" + letter.toAddress + "\n" + letter.topic;
    const Instant time = neighbourhood_.queue->engine.now();
    const auto isClosed = [&](const std::string& name) {
        const auto found = closed.find(name);
        return found != closed.end() && time < found->second;
    };
    if (isClosed(all) || isClosed(lane)) return Outcome::noSpace;

    const bool comesAgain = !letter.fireAndForget;
    const std::optional<Outcome> failure = take(std::move(letter), payload);
    if (comesAgain && failure == Outcome::notStored) closed[all] = time + closedMax;
    if (comesAgain && failure == Outcome::noSpace) closed[lane] = time + closedMax;
    return failure;
}

std::optional<Outcome> MessageService::objectionTo(const Letter& letter) const {
    const ether::Layout& layout = neighbourhood_.layout;
    const ether::Resident& sender = *layout.find(letter.from);
    const qdn::Topic* topic = qdn::findTopic(letter.topic);
    if (!topic || letter.key.empty() || letter.kind > Letter::Kind::receipt || letter.route > Letter::Route::near)
        return Outcome::refused;
    if (letter.to.empty() == letter.toAddress.empty() || letter.to == letter.from) return Outcome::unknownDestination;

    if (letter.topic == qdn::telephoneTopic) {
        if (letter.fromAddress.empty() || letter.kind != Letter::Kind::message) return Outcome::refused;
        return layout.holderOf(letter.toAddress) ? std::nullopt : std::optional(Outcome::unknownDestination);
    }
    if (!letter.toAddress.empty()) {
        if (!topic->isOpen() || !sender.info.hasAddress(letter.fromAddress)) return Outcome::refused;
        const auto hasIt = [&](const ether::Resident& resident) { return resident.info.hasAddress(letter.toAddress); };
        if (std::ranges::none_of(layout.residents, hasIt)) return Outcome::unknownDestination;
        return letter.fireAndForget && !letter.uploaded ? std::optional(Outcome::noRoute) : std::nullopt;
    }

    // A device that the directory has not heard of may only be late, after the directory was lost.
    const bool listed = topic->lists(layout.areOwn(letter.from, letter.to), sender.listsAsPaired(letter.to));
    if (layout.find(letter.to) ? !listed && !topic->isOpen() : neighbourhood_.directory.wasForgotten(letter.to))
        return Outcome::unknownDestination;
    return letter.fireAndForget && !offers_.canGo(letter) ? std::optional(Outcome::noRoute) : std::nullopt;
}

bool MessageService::isSenderOnline(const Letter& letter) const {
    const ether::Layout& layout = neighbourhood_.layout;
    return letter.topic == qdn::telephoneTopic ? layout.isOnTelephoneNetwork(letter.from)
                                               : layout.isOnline(letter.from, ServiceID::messages);
}

std::vector<ether::Letter> MessageService::copiesOf(const Letter& letter) const {
    if (letter.toAddress.empty()) return {letter};
    std::vector<Letter> copies{letter};
    const bool isToOneself = neighbourhood_.layout.find(letter.from)->info.hasAddress(letter.toAddress);
    for (const ether::Resident& resident : neighbourhood_.layout.residents) {
        if (!isAddressee(resident, letter)) continue;
        Letter& copy = copies.emplace_back(letter);
        copy.to = resident.info.id;
        copy.owesReport = copy.fireAndForget = false;
        copy.isUnclaimed = !isToOneself;  // the device that sends has it
        if (copy.uploaded) copy.deadline.reset();
    }
    return copies;
}

// Of those that wait like this one, the oldest spare copies give way to it.
bool MessageService::makeRoomInLane(const Letter& letter, std::size_t size, Changes& changes) const {
    ether::Spool::Load load = spool_->loadLike(letter);
    for (auto next = spool_->letters().begin(); !fitsLane(load, size); ++next) {
        if (next == spool_->letters().end()) return false;
        const Letter& older = next->second;
        if (!isSpare(older) || older.kind != letter.kind || older.from != letter.from || older.to != letter.to ||
            older.topic != letter.topic)
            continue;
        changes.remove(older);
        --load.letters;
        load.bytes -= older.size;
    }
    return true;
}

// Of all letters, the oldest spare copies give way to so many more. Without any, a device leaves the others at least as
// much as it has itself.
bool MessageService::makeRoomInAll(const DeviceID& sender, std::size_t more, Changes& changes) const {
    const std::size_t count = spool_->letters().size() + more;
    if (count + spool_->countFrom(sender) <= lettersMax) return true;
    for (const auto& [serial, letter] : spool_->letters()) {
        if (!isSpare(letter)) continue;
        if (count <= lettersMax + changes.removed.size()) return true;
        changes.remove(letter);
    }
    return !changes.removed.empty();
}

std::optional<Outcome> MessageService::take(Letter letter, ByteView payload) {
    if (!letter.isWithinBounds() || payload.size() > ether::payloadSizeMax) return Outcome::refused;
    const Letter unsettled{{.from = letter.from, .topic = letter.topic}, Stage::reported};
    if (spool_->loadLike(unsettled).letters >= laneLettersMax || !neighbourhood_.storage.hasRoomFor(payload.size()))
        return Outcome::noSpace;
    letter.received = now();

    Changes changes;
    std::vector<Letter> copies = copiesOf(letter);
    // Whoever writes to several people goes on at once without the one who has no room.
    const Outcome noRoom = letter.toAddress.empty() ? Outcome::noSpace : Outcome::unknownDestination;
    const bool isToOneself = !letter.toAddress.empty() && !copies.back().isUnclaimed;  // gives way itself
    const bool mayWait = makeRoomInAll(letter.from, copies.size(), changes) || isToOneself;
    if (!mayWait && std::ranges::none_of(copies, [&](const Letter& copy) { return offers_.canGo(copy); }))
        return noRoom;
    for (Letter& copy : copies) {
        if (!makeRoomInLane(copy, payload.size(), changes)) return noRoom;
        if (!copy.queueOne.empty())
            for (const auto& [serial, older] : spool_->letters())
                if (older.stage == Stage::waiting && copy.replaces(older)) end(older, Outcome::replaced, changes);

        if (copy.to.empty() && copy.uploaded) {
            report(copy, Outcome::arrived, changes);
        } else {
            copy.waited |= !offers_.canGo(copy);
            changes.add(copy, copy.to.empty() ? ByteView() : payload);
        }
    }
    // What goes at once is written with its outcome. Until that is reported its sender keeps it, and submits it again
    // if etherd dies.
    const bool goesAtOnce = changes.removed.empty() && std::ranges::all_of(changes.added, [](const auto& added) {
                                return added.first.owesReport && !added.first.waited;
                            });
    const auto writing = goesAtOnce ? ether::Spool::Writing::soon : ether::Spool::Writing::now;
    return apply(std::move(changes), writing) ? std::nullopt : std::optional(Outcome::notStored);
}

void MessageService::settle(const DeviceID& sender, const std::vector<std::string>& keys) {
    std::set<std::int64_t> settled;
    for (const std::string& key : keys)
        for (const Letter* letter : spool_->withKey(sender, key))
            if (letter->stage == Stage::reported || isUnreported(*letter)) settled.insert(letter->serial);
    removeForGood(std::move(settled));
}

// What those concerned are through with. If the disk fails it goes as soon as that has recovered.
void MessageService::removeForGood(std::set<std::int64_t> serials) {
    std::erase_if(serials, [&](std::int64_t serial) { return !spool_->letters().contains(serial); });
    if (!apply({.removed = serials})) unremoved_.merge(serials);
}

std::string MessageService::inject(const messages::Inject& injected) {
    if (!qdn::findTopic(injected.topic)) return "there is no such topic";
    if (injected.from.empty() || !neighbourhood_.layout.find(injected.to))
        return "the neighbourhood knows no such device";
    const std::string identifier = neighbourhood_.random.uuid().text();
    Letter letter{{.key = identifier,
                   .from = injected.from,
                   .to = injected.to,
                   .topic = injected.topic,
                   .identifier = identifier,
                   .type = injected.type}};
    letter.deadline = now().plusSeconds(QDNMaxMessageTimeout);
    letter.injected = true;
    const std::optional<Outcome> failure = take(std::move(letter), injected.payload);
    offers_.proceed();
    return failure ? QDNSendError(*failure).text : "";
}

void MessageService::lookUp(Caller& caller, const std::vector<std::string>& addresses) const {
    const ether::Layout& layout = neighbourhood_.layout;
    messages::Found found{layout.isOnline(caller.device, ServiceID::messages)};
    std::set<std::string> known;
    if (found.online)
        for (const ether::Resident& resident : layout.residents)
            for (const std::string& address : resident.info.addresses) known.insert(ether::plainAddress(address));
    for (const std::string& address : addresses)
        if (auto plain = known.extract(ether::plainAddress(address)))
            found.addresses.push_back(std::move(plain.value()));
    caller.send(found);
}

void MessageService::attach(Caller& receiver, const std::vector<messages::Release>& held) {
    offers_.attach(receiver);
    for (const auto& [serial, letter] : spool_->letters())
        if (letter.to == receiver.device && letter.stage == Stage::accepted)
            receiver.send(messages::Release{letter.from, letter.key});
    for (const auto& [from, key] : held) {
        const Letter* letter = spool_->find(from, key, receiver.device);
        if (!letter || letter->stage != Stage::accepted) receiver.send(messages::Discard{from, key});
    }
}

void MessageService::judge(Caller& receiver, const messages::Stored& stored) {
    offers_.answered(receiver, stored.from, stored.key);
    const Letter* letter = spool_->find(stored.from, stored.key, receiver.device);
    // While the disk fails none is accepted, so that no later one goes first.
    if (letter && letter->stage == Stage::waiting && !spool_->isLate(*letter) && !spool_->isRecovering()) {
        Letter accepted = *letter;
        accepted.stage = Stage::accepted;
        accepted.deadline.reset();
        Changes changes;
        if (std::exchange(accepted.isUnclaimed, false)) claim(*letter, changes);
        end(*letter, Outcome::arrived, changes);
        changes.add(std::move(accepted));  // without the payload, which the receiver has
        apply(std::move(changes));
        letter = spool_->find(stored.from, stored.key, receiver.device);
    }
    if (letter && letter->stage == Stage::accepted)
        receiver.send(messages::Release{stored.from, stored.key});
    else
        receiver.send(messages::Discard{stored.from, stored.key});
}

// The copies for the person's other devices wait for just those from now on.
void MessageService::claim(const Letter& had, Changes& changes) const {
    for (const Letter* copy : spool_->withKey(had.from, had.key)) {
        if (copy == &had || !copy->isUnclaimed) continue;
        if (neighbourhood_.directory.wasForgotten(copy->to)) {
            changes.remove(*copy);
        } else {
            changes.replace(*copy);
            changes.replaced.back().isUnclaimed = false;
        }
    }
}

void MessageService::letGo(const DeviceID& receiver, const std::vector<messages::Release>& releases) {
    std::set<std::int64_t> released;
    for (const messages::Release& release : releases) {
        const Letter* letter = spool_->find(release.from, release.key, receiver);
        if (letter && letter->stage == Stage::accepted) released.insert(letter->serial);
    }
    removeForGood(std::move(released));
}

void MessageService::refused(Caller& receiver, const messages::NoRoom& noRoom) {
    offers_.answered(receiver, noRoom.from, noRoom.key);
    const Letter* letter = spool_->find(noRoom.from, noRoom.key, receiver.device);
    if (!letter) return;
    offers_.hasNoRoom(receiver, *letter);
    review();
}

// What waits for a number follows it to another device.
void MessageService::forwardToHolders() {
    const auto isAstray = [&](const Letter& letter) {
        if (letter.topic != qdn::telephoneTopic || letter.stage != Stage::waiting || letter.to.empty()) return false;
        const ether::Resident* holder = neighbourhood_.layout.holderOf(letter.toAddress);
        return holder && holder->info.id != letter.to;
    };
    Changes changes;
    for (const Letter* letter : spool_->where(isAstray)) {
        changes.replace(*letter);
        changes.replaced.back().to = neighbourhood_.layout.holderOf(letter->toAddress)->info.id;
    }
    apply(std::move(changes));
}

std::map<std::string, std::set<ether::DeviceID>> MessageService::devicesByAddress() const {
    std::map<std::string, std::set<DeviceID>> devices;
    for (const ether::Resident& resident : neighbourhood_.layout.residents)
        for (const std::string& address : resident.info.addresses)
            devices[ether::plainAddress(address)].insert(resident.info.id);
    return devices;
}

// Earlier versions did not store what is unclaimed. Nobody has had what waits for all devices of a person.
void MessageService::adoptEarlierStore() {
    const std::string adopted = "unclaimed";
    if (spool_->remembers(adopted)) return;
    auto devices = devicesByAddress();
    const auto isUnclaimed = [&](const Letter& letter) {
        if (letter.stage != Stage::waiting || letter.to.empty() || letter.toAddress.empty()) return false;
        return std::ranges::all_of(devices[ether::plainAddress(letter.toAddress)], [&](const DeviceID& device) {
            const Letter* copy = spool_->find(letter.from, letter.key, device);
            return copy && copy->stage == Stage::waiting;
        });
    };
    Changes changes{.remembered = adopted};
    for (const Letter* letter : spool_->where(isUnclaimed)) {
        changes.replace(*letter);
        changes.replaced.back().isUnclaimed = true;
    }
    apply(std::move(changes));
}

void MessageService::forwardToNewDevices() {
    std::map<std::string, std::set<DeviceID>> devices = devicesByAddress();
    if (devices == devices_) return;

    Changes changes;
    std::set<std::tuple<DeviceID, std::string, DeviceID>> copied;
    for (const auto& [serial, letter] : spool_->letters()) {
        if (!letter.isUnclaimed || letter.topic == qdn::telephoneTopic) continue;
        const auto person = devices.find(ether::plainAddress(letter.toAddress));
        if (person == devices.end()) continue;
        for (const DeviceID& device : person->second) {
            if (device == letter.from || spool_->find(letter.from, letter.key, device)) continue;
            if (!copied.emplace(letter.from, letter.key, device).second) continue;
            changes.copy(letter);
            changes.copied.back().to = device;
        }
    }
    if (apply(std::move(changes))) devices_ = std::move(devices);
}

void MessageService::review() {
    forwardToHolders();
    forwardToNewDevices();
    Changes changes;
    for (const auto& [serial, letter] : spool_->letters())
        if (letter.stage == Stage::waiting) reconsider(letter, changes);
    apply(std::move(changes));
    offers_.lookAgain();
    offers_.proceed();
}

void MessageService::reconsider(const Letter& letter, Changes& changes) {
    if (!offers_.canGo(letter) && !offers_.isUnderWay(letter)) {
        if (letter.fireAndForget) return end(letter, Outcome::noRoute, changes);
        spool_->markWaited(letter);
    }
    if (letter.uploaded || letter.injected || !isSenderOnline(letter) || spool_->isLate(letter)) return;
    if (letter.to.empty()) return end(letter, Outcome::arrived, changes);
    Letter uploaded = letter;
    uploaded.uploaded = true;
    if (!letter.toAddress.empty()) uploaded.deadline.reset();
    changes.replace(std::move(uploaded));
}

void MessageService::expire() {
    Changes changes;
    for (const Letter* letter : spool_->expired()) changes.remove(*letter);
    apply(std::move(changes));
}

void MessageService::end(const Letter& letter, Outcome outcome, Changes& changes) const {
    changes.remove(letter);
    if (letter.stage == Stage::waiting) report(letter, outcome, changes);
}

void MessageService::report(const Letter& letter, Outcome outcome, Changes& changes) const {
    if (!letter.owesReport) return;
    changes.add({{.key = letter.key, .from = letter.from, .topic = letter.topic, .received = now(), .outcome = outcome},
                 Stage::reported,
                 now().plusSeconds(QDNMaxMessageTimeout)});
}

bool MessageService::apply(Changes changes, ether::Spool::Writing writing) {
    std::vector<std::pair<DeviceID, messages::Report>> reports;
    for (const auto& [letter, payload] : changes.added)
        if (letter.stage == Stage::reported) reports.push_back({letter.from, {letter.key, letter.outcome}});
    const bool stored = spool_->commit(std::move(changes), writing);
    spool_->armForExpiry(expiry_);
    if (!stored) return false;

    for (const auto& [device, due] : reports)
        for (const auto& [number, sender] : senders_)
            if (sender->device == device) sender->send(due);
    return true;
}

}  // namespace etherd
