/*
 * Takes programs' messages into the spool, submits them to the neighbourhood and turns their
 * outcome into reports and receipts for the programs. On connecting, Resume names all waiting
 * keys; the Resumed that answers it says which of them are known there, and proceed submits the
 * others in order of serial. A Report ends its letter, and only after that is on disk does Settle
 * let the neighbourhood forget the key. Because each commit leads back into proceed through the
 * mailroom, line_ must be right before anything is committed.
 */
#include "courierd/Outbox.h"

#include <algorithm>

#include "platform/ether/CourierMessages.h"
#include "platform/qdn/QDNMessage.h"
#include "platform/queues/Device.h"

namespace courierd {

namespace messages = ether::messages;
using ether::Letter;
using ether::Outcome;
using Changes = ether::Spool::Changes;

namespace {

// Programs hold themselves to less; these bound one that does not, and the further destinations of a send.
constexpr std::size_t outgoingMax = 32768, outgoingLaneLettersMax = 4096, outgoingLaneBytesMax = 64 << 20;
constexpr std::size_t keptMax = 4096;  // reports and receipts on a topic, or of a device
constexpr std::size_t unreadByEtherdMax = 4 << 20;

// This includes receipts on their way to another device, which addReceiptFor stores in the same
// stage.
bool isOutgoing(const Letter& letter) { return letter.stage == Letter::Stage::waiting; }

}  // namespace

Outbox::Outbox(Mailroom& mailroom)
    : mailroom_(mailroom),
      spool_(*mailroom.spool),
      neverSubmittedAbove_(spool_.letters().empty() ? 0 : spool_.letters().rbegin()->first),
      expiry_(mailroom.context.queue, [this] { expire(); }),
      settling_(mailroom.context.queue, [this] { settle(); }),
      submittingAgain_(mailroom.context.queue, [this] { beginAgain(); }),
      neighbourhood_(ether::ServiceID::messages, mailroom.context.queue,
                     {[this] { resume(); }, [this](const ether::Frame& frame) { heard(frame); },
                      [this](const Error&) { lost(); }}) {}

const Letter* Outbox::find(const std::string& key) const {
    // Reports and receipts for programs have no sender either, but lie in the arrived stage and
    // are therefore not found here.
    const auto found = spool_.withKey({}, key);
    return found.empty() || found.front()->stage == Letter::Stage::arrived ? nullptr : found.front();
}

bool Outbox::post(const qdn::Posting& posting) {
    const std::string& key = posting.envelopes.front().key;
    // A program posts again what was not confirmed. If the first key still has its letter or its
    // report, the posting was taken before, and true confirms it without sending twice.
    if (find(key) || spool_.find({}, Mailroom::noticeKey(Letter::Kind::report, key), {})) return true;

    Changes changes;
    for (const ether::Envelope& envelope : posting.envelopes) {
        if (find(envelope.key)) continue;
        Letter letter{envelope, Letter::Stage::waiting, posting.deadline, mailroom_.accountFor(envelope, envelope.to)};
        // Only the first envelope answers for the posting; for further destinations addNotice does
        // nothing, so their failures go unreported.
        letter.owesReport = envelope.key == key;
        letter.received = mailroom_.now();
        letter.waited = line_ == Line::lost;

        const ether::Spool::Load load = spool_.loadLike(letter);
        // A lane that holds 4095 letters takes one more, one with 4096 does not. The bytes may
        // reach the limit exactly: with 67108000 of 67108864 in use, a payload of 864 still fits
        // and one of 865 does not.
        if (load.letters >= outgoingLaneLettersMax || load.bytes + posting.payload.size() > outgoingLaneBytesMax ||
            spool_.count(Letter::Stage::waiting) >= outgoingMax) {
            addNotice(letter, Letter::Kind::report, Outcome::noSpace, changes);
        } else if (letter.fireAndForget && line_ == Line::lost) {
            addNotice(letter, Letter::Kind::report, Outcome::noRoute, changes);
        } else {
            // Of one that the neighbourhood may have, only the neighbourhood knows whether it is too late.
            const auto isOnlyHere = [&](const Letter& older) {
                // With serials up to 7 submitted, a waiting letter 9 can be replaced here, but 5
                // only if the neighbourhood has turned it away.
                return isOutgoing(older) && (older.serial > neverSubmittedAbove_ || turnedAway_.contains(older.key));
            };
            if (!letter.queueOne.empty())
                for (const auto& [serial, older] : spool_.letters())
                    if (letter.replaces(older) && isOnlyHere(older) && !changes.removed.contains(serial))
                        end(older, Outcome::replaced, changes);
            changes.add(std::move(letter), posting.payload);
        }
    }
    return mailroom_.commit(std::move(changes));
}

bool Outbox::giveUp(const std::string& key) {
    Changes changes;
    // The message and both its notices go in one commit, whichever of them exist. If the message
    // was still waiting, the neighbourhood is told to drop it as well.
    for (const std::string& name :
         {key, Mailroom::noticeKey(Letter::Kind::report, key), Mailroom::noticeKey(Letter::Kind::receipt, key)})
        for (const Letter* letter : spool_.withKey({}, name)) changes.remove(*letter);
    return commitAndSettle(std::move(changes));
}

void Outbox::addReceiptFor(const Letter& given, Changes& changes) const {
    // At the limit the receipt is left out, while the caller still removes the letter that was
    // handled.
    if (spool_.count(Letter::Stage::waiting) >= outgoingMax) return;
    changes.add({{.key = toHex(mailroom_.context.device.random.bytes(16)),
                  .kind = Letter::Kind::receipt,
                  .to = given.from,
                  .topic = given.topic,
                  .about = given.key},
                 Letter::Stage::waiting,
                 std::nullopt,
                 given.account});
}

bool Outbox::receiptCame(const ether::Envelope& receipt) {
    const Letter* letter = find(receipt.about);
    // The receipt must come from the device the letter went to, unless the letter was sent to an
    // address. One that matches nothing is ignored, and true says that the disk has not failed.
    if (!letter || !letter->wantsReceipt || (letter->to != receipt.from && letter->toAddress.empty())) return true;
    Changes changes;
    changes.remove(*letter);
    // A letter that is still waiting has had no report yet, so the receipt overtook it and both
    // notices are written together. One that awaits its receipt was reported by end.
    if (isOutgoing(*letter)) addNotice(*letter, Letter::Kind::report, Outcome::arrived, changes);
    addNotice(*letter, Letter::Kind::receipt, Outcome::arrived, changes);
    return commitAndSettle(std::move(changes));
}

bool Outbox::failWhere(Outcome outcome, const std::function<bool(const Letter&)>& matches) {
    Changes changes;
    for (const auto& [serial, letter] : spool_.letters())
        if (isOutgoing(letter) && matches(letter)) end(letter, outcome, changes);
    return commitAndSettle(std::move(changes));
}

void Outbox::end(const Letter& letter, Outcome outcome, Changes& changes) const {
    changes.remove(letter);
    addNotice(letter, Letter::Kind::report, outcome, changes);
    if (outcome != Outcome::arrived || !letter.wantsReceipt) return;
    // The letter is stored anew without payload or deadline, in the same changes that remove it,
    // so that a later receipt can still find it.
    keep({letter, Letter::Stage::awaitingReceipt, std::nullopt, letter.account, letter.owesReport}, changes);
}

void Outbox::addNotice(const Letter& letter, Letter::Kind kind, Outcome outcome, Changes& changes) const {
    if (!letter.owesReport) return;
    keep({{.key = Mailroom::noticeKey(kind, letter.key),
           .kind = kind,
           .topic = letter.topic,
           .identifier = letter.identifier,
           .nonWaking = true,
           .about = letter.key,
           .outcome = outcome},
          Letter::Stage::arrived},
         changes);
}

// Of what nobody may ever come for, the oldest give way. A time limit would hang on a clock that may be set.
void Outbox::keep(Letter letter, Changes& changes) const {
    const auto isOlder = [&](const auto& entry) {
        const Letter& other = entry.second;
        return other.stage == letter.stage && other.kind == letter.kind && other.to == letter.to &&
               other.topic == letter.topic && !changes.removed.contains(other.serial);
    };
    // The letters are ordered by serial, so the first match is the oldest. At 4096 one leaves and
    // one enters, which keeps the number at 4096.
    if (spool_.loadLike(letter).letters >= keptMax)
        if (const auto oldest = std::ranges::find_if(spool_.letters(), isOlder); oldest != spool_.letters().end())
            changes.remove(oldest->second);
    changes.add(std::move(letter));
}

// What cannot be settled now is withdrawn by the next Resume.
bool Outbox::commitAndSettle(Changes changes) {
    std::vector<std::string> keys;
    // The keys must be read before the commit, after which the removed letters can no longer be
    // looked up.
    for (const std::int64_t serial : changes.removed)
        if (const Letter& letter = spool_.letters().at(serial); isOutgoing(letter)) keys.push_back(letter.key);
    if (!mailroom_.commit(std::move(changes))) return false;
    unsettled_.insert(unsettled_.end(), keys.begin(), keys.end());
    settle();
    return true;
}

void Outbox::settle() {
    settling_.cancel();
    // This also takes along keys that were waiting for the timer, which is why the timer is
    // cancelled first.
    if (!unsettled_.empty()) neighbourhood_.send(messages::Settle{{std::exchange(unsettled_, {})}});
}

void Outbox::resume() {
    messages::Resume resume;
    for (const Letter* letter : spool_.where(isOutgoing)) resume.keys.push_back(letter->key);
    line_ = Line::connecting;
    neighbourhood_.send(resume);
}

void Outbox::beginAgain() {
    if (neighbourhood_.connected()) resume();
}

void Outbox::heard(const ether::Frame& frame) {
    if (const auto report = frame.as<messages::Report>()) {
        const Letter* letter = find(report->key);
        const bool mayYetWork = report->outcome == Outcome::notStored || report->outcome == Outcome::noSpace;
        // The letter stays waiting and is marked as turned away. When the timer runs out, a new
        // Resume is sent; the Resumed that follows clears the mark and starts again from serial 0,
        // so the letter is submitted once more.
        if (letter && isOutgoing(*letter) && mayYetWork && !letter->fireAndForget) {
            turnedAway_.insert(letter->key);
            return submittingAgain_.failed();
        }
        if (turnedAway_.empty()) submittingAgain_.succeeded();
        Changes changes;
        if (letter && isOutgoing(*letter)) end(*letter, report->outcome, changes);
        if (!mailroom_.commit(std::move(changes))) {
            line_ = Line::connecting;  // the report comes again after the next Resume
            return expiry_.cancel();
        }
        // The key is settled even if no letter has it any more, or the neighbourhood would keep
        // the report. Reports within 20 ms share one Settle.
        unsettled_.push_back(report->key);
        if (!settling_.armed()) settling_.arm(tidyingDelay);
    } else if (const auto resumed = frame.as<messages::Resumed>()) {
        // If a, b and c are waiting and Resumed names a and c, proceed strikes those two from
        // known_ and submits only b.
        known_ = {resumed->keys.begin(), resumed->keys.end()};
        turnedAway_.clear();
        line_ = Line::resumed;
        lookedUpTo_ = 0;
        proceed();
    }
}

void Outbox::lost() {
    // Set before failWhere, whose commit runs proceed, which would otherwise go on submitting.
    // Letters that are not fire-and-forget stay for the next connection.
    line_ = Line::lost;
    awaitsReading_ = false;
    for (const Letter* letter : spool_.where(isOutgoing)) spool_.markWaited(*letter);
    failWhere(Outcome::noRoute, [](const Letter& letter) { return letter.fireAndForget; });
}

void Outbox::proceed() {
    // While connecting nothing expires: the neighbourhood may be about to say that it arrived in time.
    if (line_ == Line::connecting) return expiry_.cancel();
    spool_.armForExpiry(expiry_);
    if (line_ == Line::lost || awaitsReading_) return;

    // Starting above lookedUpTo_ means that a letter is looked at once after each Resumed, however
    // often proceed runs. When 4194304 bytes lie unread the loop stops, and goes on from the same
    // place once they are read.
    for (auto next = spool_.letters().upper_bound(lookedUpTo_); next != spool_.letters().end(); ++next) {
        if (neighbourhood_.unread() >= unreadByEtherdMax) {
            awaitsReading_ = true;
            return neighbourhood_.whenRead([this] {
                awaitsReading_ = false;
                proceed();
            });
        }
        const Letter& letter = next->second;
        neverSubmittedAbove_ = std::max(neverSubmittedAbove_, letter.serial);
        lookedUpTo_ = letter.serial;
        if (isOutgoing(letter) && !known_.erase(letter.key)) submit(letter);
    }
}

// One whose payload is damaged stays until its time is over, and so fails.
void Outbox::submit(const Letter& letter) {
    std::optional<Bytes> payload = spool_.payloadOf(letter);
    if (!payload) return;
    // The time left is sent in seconds, not as a date; a letter without a deadline, such as a
    // receipt, gets the longest timeout.
    const double left = letter.deadline ? spool_.secondsLeft(letter) : QDNMaxMessageTimeout;
    neighbourhood_.send(messages::Submit{letter, left, std::move(*payload)});
}

void Outbox::expire() {
    Changes changes;
    for (const Letter* letter : spool_.expired()) {
        // Only a waiting letter owes anyone an outcome; others whose time is over are removed
        // without a notice.
        if (isOutgoing(*letter))
            end(*letter, Outcome::timedOut, changes);
        else
            changes.remove(*letter);
    }
    commitAndSettle(std::move(changes));
}

}  // namespace courierd
