/*
 * Takes letters from the neighbourhood into the spool in two steps. hold() stores an offered
 * message as held, and a later Release makes it arrived through release(), while a Discard removes
 * it. A sender's topic that had to be refused stays in full_ until connect() opens a new channel,
 * which begins by telling what is held already. proceed() asks for such a channel once a refused
 * lane has drained to half its limits.
 */
#include "courierd/Inbox.h"

#include <algorithm>

namespace courierd {

namespace messages = ether::messages;
using ether::Letter;

namespace {
constexpr Duration pauseWithoutRoom = 60s;
}

Inbox::Inbox(Mailroom& mailroom, Outbox& outbox, IsGiven isGiven)
    : mailroom_(mailroom),
      spool_(*mailroom.spool),
      outbox_(outbox),
      isGiven_(std::move(isGiven)),
      reconnection_(mailroom.context.queue, [this] { connect(); }),
      tidying_(mailroom.context.queue, [this] { neighbourhood_->send(std::exchange(released_, {})); }) {
    connect();
}

void Inbox::connect() {
    const auto connected = [this] {
        full_.clear();
        messages::Receive receive;
        for (const auto& [serial, letter] : spool_.letters())
            if (letter.stage == Letter::Stage::held) receive.held.push_back({letter.from, letter.key});
        neighbourhood_->send(receive);
    };
    // Replacing the client ends the old channel, and with it what was refused there.
    full_.clear();
    neighbourhood_.emplace(ether::ServiceID::messages, mailroom_.context.queue,
                           ether::Client::Handlers{connected, [this](const ether::Frame& frame) { heard(frame); }});
}

const Letter* Inbox::findHeld(const ether::DeviceID& from, const std::string& key) const {
    const Letter* letter = spool_.find(from, key, {});
    // A letter that has arrived already does not count, so a repeated Release or Discard leaves it
    // alone.
    return letter && letter->stage == Letter::Stage::held ? letter : nullptr;
}

void Inbox::heard(const ether::Frame& frame) {
    // What the disk did not take comes again after the next Receive, and nothing may overtake it.
    if (spool_.isRecovering()) return;
    if (const auto offer = frame.as<messages::Offer>()) {
        ether::Envelope envelope = offer->envelope;
        // Dates the letter back by its age: one offered 90 seconds old was received 90 seconds
        // ago.
        envelope.receivedHere = mailroom_.now().plusSeconds(-offer->secondsOld);
        const bool isKept = envelope.kind == Letter::Kind::message   ? hold(envelope, offer->payload)
                            : envelope.kind == Letter::Kind::receipt ? outbox_.receiptCame(envelope)
                                                                     : true;
        if (isKept)
            neighbourhood_->send(messages::Stored{envelope.from, envelope.key});
        else
            neighbourhood_->send(messages::NoRoom{envelope.from, envelope.key});
    } else if (const auto released = frame.as<messages::Release>()) {
        const Letter* held = findHeld(released->from, released->key);
        // If the disk fails, the Release stays unacknowledged. If nothing is held under that name,
        // it is acknowledged all the same.
        if (held && !release(*held)) return;
        released_.releases.push_back(*released);
        if (!tidying_.armed()) tidying_.arm(tidyingDelay);
    } else if (const auto discarded = frame.as<messages::Discard>()) {
        if (const Letter* held = findHeld(discarded->from, discarded->key))
            mailroom_.commit({.removed = {held->serial}});
    }
}

bool Inbox::hold(ether::Envelope envelope, ByteView payload) {
    // True means that it can be acknowledged: a letter that is in the spool at whatever stage
    // needs no second copy.
    if (envelope.from.empty() || spool_.find(envelope.from, envelope.key, {})) return true;
    const Lane lane(envelope.from, envelope.topic);
    const ether::Spool::Load load = loadOf(lane);
    // Here no proceed() can tell when there is room again, so a timer opens the next channel.
    if (!mailroom_.context.storage.hasRoomFor(payload.size())) {
        if (!reconnection_.armed()) reconnection_.arm(pauseWithoutRoom);
    } else if (!full_.contains(lane) && load.letters < qdn::backlogLettersMax &&
               load.bytes + payload.size() <= qdn::backlogBytesMax) {
        const std::string account = mailroom_.accountFor(envelope, envelope.from);
        envelope.to.clear();
        ether::Spool::Changes changes;
        changes.add({std::move(envelope), Letter::Stage::held, std::nullopt, account}, payload);
        if (mailroom_.commit(std::move(changes))) return true;
    }
    full_.insert(lane);
    return false;
}

bool Inbox::release(const Letter& held) {
    const std::string name = held.from + "\n" + held.identifier;
    if (spool_.remembers(name)) return mailroom_.commit({.removed = {held.serial}});

    // One commit changes the stage and remembers the name, so a crash cannot part them and let the
    // identifier through twice.
    ether::Spool::Changes changes{.replaced = {held}, .remembered = name};
    changes.replaced.front().stage = Letter::Stage::arrived;
    if (!held.queueOne.empty())
        for (const auto& [serial, older] : spool_.letters())
            if (older.stage == Letter::Stage::arrived && held.replaces(older) && !isGiven_(older))
                changes.remove(older);
    return mailroom_.commit(std::move(changes));
}

ether::Spool::Load Inbox::loadOf(const Lane& lane) const {
    const ether::Envelope like{.from = lane.first, .topic = lane.second};
    const auto held = spool_.loadLike({like, Letter::Stage::held}),
               arrived = spool_.loadLike({like, Letter::Stage::arrived});
    // Arrived letters count too, so a release alone makes no room in the lane.
    return {held.letters + arrived.letters, held.bytes + arrived.bytes};
}

void Inbox::proceed() {
    if (spool_.isRecovering()) return;  // a lane is full of nothing then, and all begins again afterwards
    const auto isHalfEmpty = [this](const Lane& lane) {
        const ether::Spool::Load load = loadOf(lane);
        return load.letters <= qdn::backlogLettersMax / 2 && load.bytes <= qdn::backlogBytesMax / 2;
    };
    // A lane refused for want of disk space may be empty, so the armed timer is checked first;
    // otherwise the pause would be cut short. Waiting for half keeps a lane at its limit from
    // causing a new channel with each letter.
    if (!reconnection_.armed() && std::ranges::any_of(full_, isHalfEmpty)) beginAgain();
}

}  // namespace courierd
