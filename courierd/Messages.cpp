/*
 * Connects programs to the mailroom. An accepted connection gets a Session, which checks the
 * program's postings before they go to the outbox and turns its deeds into changes of the spool. A
 * commit comes back through arrived, which passes new letters to the handout, and through changed,
 * which runs proceed over handout, outbox and inbox. A change of account or peers fails waiting
 * letters that may no longer go out. When the spool has recovered, the connections it had failed
 * are ended, and outbox and inbox begin again.
 */
#include "courierd/Messages.h"

#include <algorithm>
#include <cmath>

#include "platform/kondu/LauncherLine.h"
#include "platform/qdn/Topics.h"
#include "platform/settings/RadioFacts.h"

namespace courierd {

using ether::Letter;
using ether::Outcome;

// One program's connection. It touches only the topics of that program's entitlement. From the first call that the disk
// does not take it hears no more, though its program is still given things: once the disk has recovered the connection
// ends, and the program says on the next one what was not confirmed.
class Messages::Session final : public qdn::CourierMessages {
public:
    Session(Messages& owner, Handout::ProgramNumber program, kondu::Connection& connection)
        : owner_(owner),
          program_(program),
          peer_(connection.peer()),
          connection_(connection.weak_from_this()),
          client_(connection.remote<qdn::CourierMessagesClient>()),
          confirming_(connection.queue(), [this] { confirm(); }) {}

    // The deeds come first, because serve ends in proceed, and what the program has already dealt
    // with should have left the spool by then. The greeting is confirmed at once as one call,
    // unless storing one of its deeds failed.
    void greet(qdn::Greeting greeting) override {
        for (const qdn::Deed& deed : greeting.deeds) follow(deed);
        owner_.handout_.greeted(program_, greeting.claimed);
        serve(std::move(greeting.topics));
        if (hears_) client_->handled(1);
    }

    void serve(std::vector<std::string> topics) override {
        std::erase_if(topics, [&](const std::string& topic) { return !qdn::mayUseTopic(peer_, topic); });
        owner_.handout_.serve(program_, {topics.begin(), topics.end()});
        owner_.proceed();
    }

    void post(qdn::Posting posting) override {
        const std::string key = posting.envelopes.empty() ? "" : posting.envelopes.front().key;
        // An empty posting is never proper, so the other branch may rely on a first envelope.
        if (!isProper(posting)) {
            client_->refuse(key, ether::Outcome::refused);
        } else {
            owner_.handout_.claim(program_, key);
            if (hears_ && !owner_.outbox_.post(posting)) stopHearing();
            // Once the disk has failed, a fire-and-forget message is refused at once. Any other is
            // merely left unconfirmed, which is how the program learns to post it again.
            if (!hears_ && posting.envelopes.front().fireAndForget) client_->refuse(key, ether::Outcome::notStored);
        }
        confirmSoon();
    }

    void note(qdn::Deed deed) override {
        follow(deed);
        confirmSoon();
        owner_.proceed();
    }

private:
    void stopHearing() {
        hears_ = false;
        owner_.unheard_.push_back(connection_);
    }

    void confirmSoon() {
        // Only the first unconfirmed call arms the timer, and later ones just raise the count:
        // three calls within 20 ms end in one handled(3). A call that the disk did not take is not
        // counted, since hears_ is false by then, but those counted before it are still confirmed.
        if (!hears_ || unconfirmed_++ > 0) return;
        untilConfirmed_ = kondu::LauncherLine::current()->beginTransaction();
        confirming_.arm(tidyingDelay);
    }

    void confirm() {
        client_->handled(std::exchange(unconfirmed_, 0));
        untilConfirmed_.cancel();
    }

    bool isProper(const qdn::Posting& posting) const {
        std::set<std::string> keys;
        // The insertion into keys stands last, so it is reached only by an envelope that passed
        // the other checks. It fails for a key used twice, and one improper envelope refuses the
        // whole posting.
        const auto isProperEnvelope = [&](const ether::Envelope& envelope) {
            return qdn::mayUseTopic(peer_, envelope.topic) && envelope.kind == Letter::Kind::message &&
                   envelope.from.empty() && envelope.isWithinBounds() && !envelope.key.empty() &&
                   fromHex(envelope.key) && keys.insert(envelope.key).second;
        };
        return !posting.envelopes.empty() && posting.envelopes.size() <= qdn::destinationsMax &&
               posting.payload.size() <= ether::payloadSizeMax && std::isfinite(posting.deadline.since1970) &&
               std::ranges::all_of(posting.envelopes, isProperEnvelope);
    }

    void follow(const qdn::Deed& deed) {
        if (!hears_) return;
        if (!owner_.follow(peer_, deed)) return stopHearing();
        // The handout forgets the letter only after the spool has taken the deed.
        owner_.handout_.forget(program_, deed);
    }

    Messages& owner_;
    const Handout::ProgramNumber program_;
    const kondu::Peer peer_;
    const std::weak_ptr<kondu::Connection> connection_;
    const std::shared_ptr<qdn::CourierMessagesClient> client_;
    bool hears_ = true;
    std::size_t unconfirmed_ = 0;
    Subscription untilConfirmed_;  // a program that is left unconfirmed would start courierd again
    Timer confirming_;
};

// A key is random, and known only to the programs of its topic. False: the disk has failed.
bool Messages::follow(const kondu::Peer& peer, const qdn::Deed& deed) {
    if (deed.kind == qdn::Deed::Kind::gaveUp) return outbox_.giveUp(deed.key);
    // Here the deed's key is the beginning of an identifier, not the key of a letter, so one
    // withdrawal can end several waiting letters.
    if (deed.kind == qdn::Deed::Kind::withdrew)
        return outbox_.failWhere(ether::Outcome::replaced, [&](const Letter& letter) {
            return letter.identifier.starts_with(deed.key) && qdn::mayUseTopic(peer, letter.topic);
        });
    const Letter* letter = mailroom_.spool->find(deed.from, deed.key, {});
    // A deed about a letter that is gone counts as taken, so a program may repeat its deeds on a
    // new connection without harm.
    if (!letter || letter->stage != Letter::Stage::arrived || !qdn::mayUseTopic(peer, letter->topic)) return true;
    ether::Spool::Changes changes{.removed = {letter->serial}};
    if (letter->wantsReceipt) outbox_.addReceiptFor(*letter, changes);
    return mailroom_.commit(std::move(changes));
}

// Emptying unheard_ first lets isNeeded stop counting these connections. The account and peer
// checks are then repeated, because the changes they wanted may have failed to be stored in the
// meantime.
void Messages::recovered() {
    for (const auto& unheard : std::exchange(unheard_, {}))
        if (const auto connection = unheard.lock()) connection->invalidate();
    peersChanged();
    outbox_.beginAgain();
    inbox_.beginAgain();
}

Result<std::unique_ptr<Part>> Messages::open(Context& context) {
    return std::make_unique<Messages>(context,
                                      TRY(ether::Spool::open(context.storage, "messages", sql::Durability::late)));
}

Messages::Messages(Context& context, std::unique_ptr<ether::Spool> spool)
    : mailroom_(context, std::move(spool)),
      inbox_(mailroom_, outbox_, [this](const Letter& letter) { return handout_.isGiven(letter); }),
      listener_(kondu::Listener::named(std::string(qdn::messagesServiceName), context.queue)) {
    // The callbacks are in place before the listener resumes. The phone number is read before
    // accountChanged, whose proceed has the need for courierd reconsidered, and isNeeded looks at
    // hasNumber_.
    mailroom_.arrived = [this](const Letter& letter) { handout_.arrived(letter); };
    mailroom_.changed = [this] { proceed(); };
    mailroom_.spool->recovered = [this] { recovered(); };
    listener_->accepted = lifetime_.guard([this](const auto& connection) { accept(connection); });
    listener_->resume();
    phoneNumberChanged();
    accountChanged();
}

void Messages::phoneNumberChanged() { hasNumber_ = !Facts(mailroom_.context.device).get(facts::phoneNumber).empty(); }

void Messages::accept(const std::shared_ptr<kondu::Connection>& connection) {
    if (!connection->peer().entitlements.contains(qdn::topicsEntitlement)) return connection->invalidate();
    const Handout::ProgramNumber program = handout_.add(connection);
    connection->exportObject<qdn::CourierMessages>(std::make_shared<Session>(*this, program, *connection));
    connection->invalidated = lifetime_.guard([this, program] {
        handout_.remove(program);
        proceed();
    });
    handout_.resumeAfterEarlierLives(program, connection);
}

void Messages::proceed() {
    mailroom_.context.reconsider();  // first: a program that is woken connects only to a courierd that stays
    handout_.proceed();
    outbox_.proceed();
    inbox_.proceed();
}

bool Messages::isNeeded() const {
    // Letters that merely await a receipt are no reason to stay: with three letters, all awaiting
    // receipts, 3 > 3 is false, while a fourth in another stage makes it 4 > 3.
    return hasNumber_ || !unheard_.empty() ||
           mailroom_.spool->letters().size() > mailroom_.spool->count(Letter::Stage::awaitingReceipt);
}

void Messages::accountChanged() {
    const auto isOfAnother = [&](const Letter& letter) {
        const std::string name = letter.account.substr(0, letter.account.find('\n'));  // earlier versions stored more
        return !name.empty() && name != mailroom_.account();
    };
    // Waiting letters must fail before the rest is removed, or they would vanish without a report.
    // The reports survive the removal because they are stored without an account name. Letters
    // with no name, such as those to a paired device, are left alone.
    outbox_.failWhere(ether::Outcome::signedOut, isOfAnother);
    mailroom_.spool->removeWhere(isOfAnother);
    proceed();
}

void Messages::peersChanged() {
    accountChanged();  // the list may have heard of a sign-out first
    outbox_.failWhere(ether::Outcome::unknownDestination, [&](const Letter& letter) {
        const qdn::Topic* topic = qdn::findTopic(letter.topic);
        const ether::KnownPeer* peer = mailroom_.context.peers.list().find(letter.to);
        // A letter fails if its topic is unknown, or if the topic is not open and its device is
        // either unknown or not listed for it. On an open topic an unknown device is no reason to
        // fail.
        return !topic || (!topic->isOpen() && !(peer && topic->lists(peer->own, peer->paired)));
    });
}

}  // namespace courierd
