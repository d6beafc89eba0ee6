/*
 * Lets the device's programs manage its pairings through a listener, and keeps the registry in
 * step with the peers over the ether. A program's call lands in Requests, which passes it to the
 * book or starts an attempt. A stored change makes the book run announce(), which hands the
 * pairings to the context and sends state(). The states of the peers come back to follow(), which
 * edits the book in turn. When the file could not be written, catchUp() tries again later.
 */
#include "courierd/pairing/PairingPart.h"

#include <algorithm>

#include "platform/settings/DeviceFacts.h"

namespace courierd {

using pairing::Attempt;

// Each connection gets its own, but they share the part's single attempt and its book. An error
// from obstacle() goes straight to `done`, and the book is left alone.
class PairingPart::Requests final : public pairing::Control {
public:
    explicit Requests(PairingPart& part) : part_(part), book_(part.book_) {}

    void pairWithWatch(Uuid code, double configureSeconds, Done done) override {
        if (const Error error = obstacle("phone")) return done(error);
        part_.pair(Attempt::Role::phone, code, fromSeconds(configureSeconds), std::move(done));
    }
    void pairWithPhone(Uuid code, Done done) override {
        if (const Error error = obstacle("watch")) return done(error);
        part_.pair(Attempt::Role::watch, code, {}, std::move(done));
    }
    // Asks for no class of device, so a phone and a watch can both unpair. While an attempt runs
    // this is refused as busy; abort() is the way to stop one.
    void remove(Uuid pairingID, Done done) override {
        const Error error = obstacle();
        done(error ? error : book_.end(pairingID, pairing::Book::Origin::here).error());
    }
    void activate(Uuid pairingID, Done done) override {
        const Error error = obstacle("phone");
        done(error ? error : book_.activate(pairingID).error());
    }
    void archive(Uuid pairingID, Done done) override {
        const Error error = obstacle("phone");
        done(error ? error : book_.setArchived(pairingID, true).error());
    }
    void migrate(Uuid pairingID, Done done) override { done(book_.setArchived(pairingID, false).error()); }
    void abort(std::string reason) override {
        if (part_.attempt_) part_.attempt_->abort(reason.substr(0, ether::pairings::Abort::reasonSizeMax));
    }

private:
    // Gives the first reason against a call, or an empty error. It has to run within the call
    // itself, because Connection::current() names the caller. On a watch, pairWithWatch() asks for
    // "phone" and gets invalidArgument; remove() names no class and skips that test.
    Error obstacle(std::optional<std::string> neededClass = {}) const {
        if (!kondu::Connection::current()->peer().hasEntitlement(pairing::manageEntitlement))
            return posixError(posix::notPermitted, "the caller may not manage pairings");
        const Facts facts(part_.context_.device);
        if (neededClass && facts.get(facts::deviceClass) != *neededClass)
            return posixError(posix::invalidArgument,
                              ether::DeviceInfo::of(part_.context_.device).name + " is no " + *neededClass);
        return part_.attempt_ ? posixError(posix::busy, "a pairing is under way") : Error();
    }

    PairingPart& part_;
    pairing::Book& book_;
};

// A registry that cannot be read is not an empty one: to say so would unpair the other side.
Result<std::unique_ptr<Part>> PairingPart::open(Context& context) {
    return std::make_unique<PairingPart>(context, TRY(pairing::readRegistry(context.device)));
}

PairingPart::PairingPart(Context& context, pairing::Registry stored)
    : context_(context),
      again_(context.queue, [this] { catchUp(); }),
      book_(
          context.device, std::move(stored),
          [this] {
              // A stored change shows that the disk works, so the backoff hears of success before
              // the news goes out.
              again_.succeeded();
              announce();
          },
          [this] { again_.failed(); }),
      client_(ether::ServiceID::pairing, context.queue,
              {.connected = [this] { state(); },
               .received =
                   [this](const ether::Frame& frame) {
                       if (const auto peer = frame.as<ether::pairings::PeerState>()) follow(*peer);
                   }}),
      listener_(kondu::Listener::named(pairing::serviceName, context.queue)) {
    // The book runs its task for later changes only, so what it holds from the start is told here.
    announce();
    // Set before resume(), so that no connection arrives while there is no handler.
    listener_->accepted =
        lifetime_.guard([this](const std::shared_ptr<kondu::Connection>& connection) { accept(connection); });
    listener_->resume();
}

void PairingPart::accept(const std::shared_ptr<kondu::Connection>& connection) {
    connection->exportObject<pairing::Control>(std::make_shared<Requests>(*this));
    // Only the end of the connection that began the attempt aborts it; others may come and go. The
    // raw pointer serves for comparison alone: a shared one, held by the connection's own handler,
    // would keep the connection alive.
    connection->invalidated = lifetime_.guard([this, ended = connection.get()] {
        if (attempt_ && attemptOwner_.lock().get() == ended) attempt_->abort("it was broken off");
    });
    connection->resume();
}

void PairingPart::pair(Attempt::Role role, const Uuid& code, Duration configureTime, pairing::Control::Done done) {
    // The book allows this only while no attempt runs, which obstacle() has checked before either
    // caller gets here.
    book_.undoUnfinished();
    attemptOwner_ = kondu::Connection::current();
    attempt_ =
        std::make_unique<Attempt>(context_.queue, book_, role, code, configureTime, [this, done](const Error& error) {
            // isNeeded() looks at attempt_, so it is emptied before the context reconsiders.
            attempt_.reset();
            done(error);
            context_.reconsider();
        });
    context_.reconsider();
}

void PairingPart::announce() {
    std::vector<Peers::Paired> paired;
    for (const pairing::Pairing& each : book_.registry().pairings) {
        const ether::DeviceInfo info{.id = each.peer,
                                     .name = each.profile.name,
                                     .deviceClass = each.peerIsWatch ? "watch" : "phone",
                                     .modelCode = each.profile.model,
                                     .modelNumber = each.profile.modelNumber,
                                     .systemVersion = each.profile.systemVersion,
                                     .enclosureMaterial = each.profile.enclosureMaterial,
                                     .bluetoothID = each.bluetoothID.text()};
        paired.push_back({info, each.pairingID.text(), each.active});
    }
    context_.peers.setPairings(paired);
    state();
    // This runs in the constructor and in the middle of the book's changes, so the context
    // reconsiders on a later turn of the queue, when those are through.
    context_.queue->async(lifetime_.guard(context_.reconsider));
}

// Once the disk has failed: undoes an attempt whose end was not stored, and hears of the peers anew.
void PairingPart::catchUp() {
    // Undoing now would hit the pairing that the attempt is making. Counting this as one more
    // failure has the backoff come round again.
    if (attempt_) return again_.failed();
    book_.undoUnfinished();
    announce();
}

// Sent on each connection to the ether and after each change. With a pairing to A and an ended one
// to B, the claims name A alone while the peers are A and B. B learns of the end from the missing
// claim, and its own state is still asked for.
void PairingPart::state() {
    ether::pairings::State state;
    for (const pairing::Pairing& each : book_.registry().pairings) {
        state.claims.push_back({each.pairingID, each.peer, each.active});
        state.peers.push_back(each.peer);
    }
    for (const pairing::Pairing& each : book_.registry().ended) state.peers.push_back(each.peer);
    client_.send(state);
}

void PairingPart::follow(const ether::pairings::PeerState& peer) {
    // A copy, because the calls below change the book's registry while the loops run over it.
    const pairing::Registry registry = book_.registry();
    const auto claimOf = [&](const pairing::Pairing& each) {
        return std::ranges::find(peer.claims, each.pairingID, &ether::pairings::Claim::pairingID);
    };
    for (const pairing::Pairing& each : registry.pairings) {
        // A pairing still under way is left alone, since the peer may not claim it yet and a
        // missing claim would end it.
        if (each.peer != peer.peer || !each.paired()) continue;
        const auto claim = claimOf(each);
        // Errors are dropped here: a failed write has already reached the backoff, and catchUp()
        // sends the state again.
        std::ignore = claim == peer.claims.end() ? book_.end(each.pairingID, pairing::Book::Origin::peer)
                                                 : book_.followPhone(each.pairingID, claim->active);
    }
    // An ended pairing stays listed for as long as the peer still claims it, so that it goes on
    // being told.
    for (const pairing::Pairing& each : registry.ended)
        if (each.peer == peer.peer && claimOf(each) == peer.claims.end())
            std::ignore = book_.peerKnowsOfEnd(each.pairingID);
}

// Refreshes the stored profiles from the peers now known; one that is not in the list keeps its
// old profile. The loop runs over a copy, as describePeer() may change the registry.
void PairingPart::peersChanged() {
    for (const pairing::Pairing& each : std::vector(book_.registry().pairings))
        if (const ether::KnownPeer* peer = context_.peers.list().find(each.peer))
            std::ignore = book_.describePeer(each.pairingID, peer->info);
}

}  // namespace courierd
