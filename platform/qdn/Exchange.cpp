#include "platform/qdn/Exchange.h"

#include "platform/ether/CourierState.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/qdn/Postings.h"
#include "platform/qdn/QDNMessage.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"

namespace qdn {

using ether::Envelope;
using ether::Outcome;

namespace {

// After so many losses in a row the next connection waits. Else it is made at once, since the launcher keeps it for the
// next courierd even if this program ends.
constexpr int quickLossesMax = 2;
constexpr Duration pauseAfterLosses = 1s;

}  // namespace

// A callback that makes its change under the lock, and then does all that follows from it.
template <class Change>
auto Exchange::locked(Change change) {
    return weakly(this, [change = std::move(change)]<class... Arguments>(Exchange& self, Arguments&&... arguments) {
        const Lock lock(self.mutex_);
        change(std::forward<Arguments>(arguments)...);
        self.proceedLocked();
    });
}

struct Exchange::Receiver final : CourierMessagesClient {
    void deliver(Envelope envelope, Bytes payload) override { delivered(std::move(envelope), std::move(payload)); }
    void handled(std::size_t calls) override { wereHandled(calls); }
    void refuse(std::string key, Outcome outcome) override { refused(key, outcome); }
    void echo(kondu::Reply<Error> reply) override { reply({}); }

    std::function<void(Envelope, Bytes)> delivered;
    std::function<void(std::size_t)> wereHandled;
    std::function<void(const std::string&, Outcome)> refused;
};

Exchange::Exchange()
    : roster(Device::current()),
      program_(Program::current()),
      line_(kondu::LauncherLine::current()),
      queue_(program_.makeQueue("qdn")),
      courierStays_(ether::courierStaysName) {}

void Exchange::published() {
    const Lock lock(mutex_);
    expiry_.emplace(queue_, locked([this] { expireLocked(); }));
    pause_.emplace(queue_, locked([] {}));
    courierChanges_ = courierStays_.observe(queue_, locked([] {}));
}

bool Exchange::mayUse(std::string_view topic) const { return mayUseTopic(line_->self(), topic); }

Subscription Exchange::listen(Listener listener) {
    const Lock lock(mutex_);
    const std::uint64_t number = arrivals_.addListener(std::move(listener));
    proceedLocked();
    return Subscription(locked([this, number] { arrivals_.removeListener(number); }));
}

Subscription Exchange::hold() {
    const Lock lock(mutex_);
    ++arrivals_.holds;
    proceedLocked();
    return Subscription(locked([this] { --arrivals_.holds; }));
}

void Exchange::postpone(const std::string& topic, Duration pause) {
    const Lock lock(mutex_);
    if (!arrivals_.postpone(*Queue::current(), topic)) return;
    // A program that ended meanwhile would be started again at once, for the same message.
    const auto transaction = std::make_shared<Subscription>(line_->beginLastingTransaction());
    queue_->after(pause, locked([this, topic, transaction] { arrivals_.resume(topic); }));
}

Result<std::string> Exchange::send(std::uint64_t service, Envelope common, Bytes payload,
                                   const std::vector<std::string>& destinations, const Dictionary& options) {
    const std::string topic = common.topic;
    if (!mayUse(topic)) return QDNError(QDNRefusal::notEntitled);
    if (payload.size() > ether::payloadSizeMax) return QDNError(QDNRefusal::tooLarge);
    auto envelopes = TRY(addressEnvelopes(std::move(common), destinations, options, roster, program_.device.random));
    const std::string key = envelopes.front().key, identifier = envelopes.front().identifier;
    const double timeout = timeoutSecondsIn(options);

    const Lock lock(mutex_);
    if (!hasRoomLocked(topic, payload.size())) {
        starved_[service] = {topic, payload.size(), NotifyName(backlogName(topic)).observe(queue_, locked([] {}))};
        proceedLocked();
        return QDNError(QDNRefusal::noSpace);
    }
    sends_.add({service,
                {std::move(envelopes), program_.engine.wallTime().plusSeconds(timeout), std::move(payload)},
                later(program_.engine.now(), fromSeconds(timeout))});
    if (timeout <= 0) failLocked(key, Outcome::timedOut);
    proceedLocked();
    return identifier;
}

void Exchange::withdraw(const std::string& beginning) {
    const Lock lock(mutex_);
    for (const std::string& key : sends_.keysOf(beginning)) {
        failLocked(key, Outcome::replaced);
        failed_.insert(key);
    }
    noteLocked({Deed::Kind::withdrew, {}, beginning});
    proceedLocked();
}

void Exchange::proceedLocked() {
    if (program_.ended()) return;
    for (const auto& arrival : arrivals_.takeFinished()) {
        const Envelope& envelope = arrival->envelope;
        if (arrival->fromCourier)
            noteLocked({Deed::Kind::finished, envelope.from, envelope.key});
        else if (failed_.erase(envelope.about))
            noteLocked({Deed::Kind::gaveUp, {}, envelope.about});
    }
    tellOfSpaceLocked();

    const std::vector<std::string> topics = arrivals_.servedTopics();
    const bool hasBusiness = !sends_.empty() || !unanswered_.empty() || (!topics.empty() && courierStays_.state());
    if (!connection_ && hasBusiness && !(pause_ && pause_->armed())) connectLocked();
    if (connection_) {
        while (const Posting* posting = sends_.nextToPost()) postLocked(*posting);
        if (std::exchange(served_, topics) != topics) courier_->serve(topics);
    }

    if (const Sends::Send* first = sends_.firstToExpire())
        expiry_->armAt(first->deadline);
    else if (expiry_)
        expiry_->cancel();
    for (const std::shared_ptr<Queue>& queue : arrivals_.queuesWithWork())
        if (awaitingTurn_.insert(queue.get()).second)
            queue->async(weakly(
                this, [held = queue.get(), transaction = std::make_shared<Subscription>(line_->beginTransaction())](
                          Exchange& self) { self.takeTurn(*held); }));
}

void Exchange::takeTurn(const Queue& queue) {
    Lock lock(mutex_);
    awaitingTurn_.erase(&queue);
    if (const auto turn = arrivals_.beginTurn(queue)) {
        lock.unlock();
        turn->hear(*turn->arrival);
        lock.lock();
        arrivals_.endTurn(queue, *turn);
    }
    proceedLocked();
}

void Exchange::connectLocked() {
    connection_ = kondu::Connection::toService(std::string(messagesServiceName), queue_);
    connection_->connectsAgain = connection_->sendsWaitForRoom = false;
    const auto receiver = std::make_shared<Receiver>();
    receiver->delivered =
        locked([this](Envelope envelope, Bytes payload) { receiveLocked(std::move(envelope), std::move(payload)); });
    receiver->wereHandled = locked([this](std::size_t calls) {
        for (; calls > 0 && !onceHandled_.empty(); --calls, onceHandled_.pop_front()) onceHandled_.front()();
    });
    receiver->refused = locked([this](const std::string& key, Outcome outcome) {
        if (failLocked(key, outcome)) failed_.insert(key);
    });
    connection_->exportObject<CourierMessagesClient>(receiver);
    connection_->interrupted = locked([this] { lostLocked(); });
    connection_->invalidated = locked([this, own = connection_.get()] {
        if (own == connection_.get()) lostLocked();
    });
    courier_ = connection_->remote<CourierMessages>();

    const std::vector<Deed> deeds(unanswered_.begin(), unanswered_.end());
    served_ = arrivals_.servedTopics();
    std::vector<std::string> claimed = sends_.keys();
    claimed.insert(claimed.end(), failed_.begin(), failed_.end());
    courier_->greet({deeds, claimed, served_});
    onceHandled_.push_back([this, deeds] {
        losses_ = 0;
        for (const Deed& deed : deeds) unanswered_.erase(deed);
    });
}

void Exchange::lostLocked() {
    if (++losses_ > quickLossesMax) pause_->arm(pauseAfterLosses);
    courier_.reset();
    connection_.reset();
    onceHandled_.clear();
    sends_.postAgain();
}

void Exchange::postLocked(const Posting& posting) {
    courier_->post(posting);
    onceHandled_.push_back([this, key = posting.envelopes.front().key] { sends_.stored(key); });
}

void Exchange::noteLocked(const Deed& deed) {
    unanswered_.insert(deed);
    if (!courier_) return;
    courier_->note(deed);
    onceHandled_.push_back([this, deed] { unanswered_.erase(deed); });
}

void Exchange::receiveLocked(Envelope envelope, Bytes payload) {
    if (arrivals_.has(envelope) || unanswered_.contains({Deed::Kind::finished, envelope.from, envelope.key})) return;
    Arrival arrival{std::move(envelope), std::move(payload)};
    const std::string& about = arrival.envelope.about;
    const bool isGivenUp = failed_.contains(about) || unanswered_.contains({Deed::Kind::gaveUp, {}, about});
    if (arrival.envelope.kind != Envelope::Kind::message && isGivenUp) return;

    if (arrival.envelope.kind == Envelope::Kind::receipt) arrival.service = sends_.takeReceiptsService(about);
    if (const auto send = arrival.envelope.kind == Envelope::Kind::report ? sends_.take(about) : std::nullopt) {
        arrival.service = send->service;
        if (send->envelope().wantsReceipt && arrival.envelope.outcome == Outcome::arrived) sends_.awaitReceipt(*send);
    }
    arrivals_.add(std::move(arrival));
}

bool Exchange::failLocked(const std::string& key, Outcome outcome) {
    const auto send = sends_.take(key);
    if (!send) return false;
    const Envelope report{.kind = Envelope::Kind::report,
                          .topic = send->envelope().topic,
                          .identifier = send->envelope().identifier,
                          .about = key,
                          .outcome = outcome};
    arrivals_.add({.envelope = report, .service = send->service, .fromCourier = false});
    return true;
}

void Exchange::expireLocked() {
    while (const Sends::Send* first = sends_.firstToExpire()) {
        if (first->deadline > program_.engine.now()) break;
        const std::string key = first->envelope().key;
        failLocked(key, Outcome::timedOut);
        failed_.insert(key);
    }
}

bool Exchange::hasRoomLocked(const std::string& topic, std::size_t size) {
    return sends_.hasRoom(topic, size, NotifyName(backlogName(topic)).state());
}

void Exchange::tellOfSpaceLocked() {
    std::erase_if(starved_, [&](const auto& entry) {
        const Starved& starved = entry.second;
        if (!hasRoomLocked(starved.topic, starved.size)) return false;
        arrivals_.add({.envelope = {.kind = Envelope::Kind::report, .topic = starved.topic},
                       .service = entry.first,
                       .fromCourier = false,
                       .tellsOfSpace = true});
        return true;
    });
}

}  // namespace qdn
