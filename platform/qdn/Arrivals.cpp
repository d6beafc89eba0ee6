/*
 * Keeps arrivals in the order they came and hands them out in turns. beginTurn() picks the oldest
 * one due on a queue and marks it heard, the caller runs the returned function, endTurn() closes
 * the turn, and takeFinished() removes what has been heard and is due to nobody else. isDue()
 * decides who hears what and is asked anew each time, so changes of listeners, holds and
 * postponements also affect arrivals already listed.
 */
#include "platform/qdn/Arrivals.h"

#include <algorithm>

namespace qdn {

namespace {

// courierd bounds the messages. Reports pile up only in a program that sends and never listens.
constexpr std::size_t unheardMax = 4096;

bool isMessage(const Arrival& arrival) { return arrival.envelope.kind == ether::Envelope::Kind::message; }

}  // namespace

std::uint64_t Arrivals::addListener(Listener listener) {
    listener.number = ++lastListener_;
    listeners_.push_back(std::move(listener));
    return lastListener_;
}

void Arrivals::removeListener(std::uint64_t number) {
    std::erase_if(listeners_, [&](const Listener& listener) { return listener.number == number; });
}

std::vector<std::string> Arrivals::servedTopics() const {
    std::set<std::string> topics;
    if (holds == 0)
        for (const Listener& listener : listeners_) topics.insert(listener.topic);
    return {topics.begin(), topics.end()};
}

void Arrivals::add(Arrival arrival) {
    if (arrival.fromCourier) names_.emplace(arrival.envelope.from, arrival.envelope.key);
    const auto added = std::make_shared<Arrival>(std::move(arrival));
    // Marks an arrival that no listener could take at the moment it came.
    if (!isDueToAny(entries_.emplace_back(Entry{added}))) added->envelope.waited = true;

    if (entries_.size() <= unheardMax) return;
    const auto dropped = std::ranges::find_if(entries_, [&](const Entry& entry) {
        return !isMessage(*entry.arrival) && entry.heardBy.empty() && !isDueToAny(entry);
    });
    if (dropped == entries_.end()) return;
    // Listener numbers start at 1, so 0 stands for nobody real. It makes the entry count as heard,
    // and the next takeFinished() removes it.
    dropped->heardBy.insert(0);
    ++begun_;
}

bool Arrivals::has(const ether::Envelope& envelope) const { return names_.contains({envelope.from, envelope.key}); }

bool Arrivals::isPostponed(const Entry& entry) const {
    return isMessage(*entry.arrival) && postponed_.contains(entry.arrival->envelope.topic);
}

bool Arrivals::isDue(const Entry& entry, const Listener& listener) const {
    const Arrival& arrival = *entry.arrival;
    if (listener.topic != arrival.envelope.topic || entry.heardBy.contains(listener.number)) return false;
    // A hold stops only messages that nobody has heard yet. If one of two listeners has begun, the
    // other still gets the message.
    if (isMessage(arrival)) return !isPostponed(entry) && (holds == 0 || !entry.heardBy.empty());
    if (listener.service == arrival.service) return true;
    // Without a listener of the sending service, an unheard report falls to the first listener on
    // its topic. If service 3 is gone and 7 and 8 listen there in that order, 7 hears it.
    if (arrival.tellsOfSpace || !entry.heardBy.empty() ||
        std::ranges::count(listeners_, arrival.service, &Listener::service))
        return false;
    // Compares addresses, so the argument must be an element of listeners_ and not a copy.
    return &listener == &*std::ranges::find(listeners_, listener.topic, &Listener::topic);
}

bool Arrivals::isDueToAny(const Entry& entry) const {
    return std::ranges::any_of(listeners_, [&](const Listener& listener) { return isDue(entry, listener); });
}

std::vector<std::shared_ptr<Queue>> Arrivals::queuesWithWork() const {
    std::vector<std::shared_ptr<Queue>> queues;
    for (const Listener& listener : listeners_)
        if (std::ranges::any_of(entries_, [&](const Entry& entry) { return isDue(entry, listener); }))
            queues.push_back(listener.queue);
    return queues;
}

std::optional<Arrivals::Turn> Arrivals::beginTurn(const Queue& queue) {
    for (Entry& entry : entries_)
        for (const Listener& listener : listeners_) {
            if (listener.queue.get() != &queue || !isDue(entry, listener)) continue;
            // Counted before the insertion below, so an entry adds to begun_ only at its first
            // hearing.
            begun_ += entry.heardBy.empty();
            entry.heardBy.insert(listener.number);
            entry.turns[&queue] = listener.number;
            // The turn owns the arrival and a copy of the function, so both last even if the
            // listener is removed meanwhile.
            return Turn{entry.arrival, listener.hear};
        }
    return std::nullopt;
}

void Arrivals::endTurn(const Queue& queue, const Turn& turn) {
    // The entry is still listed, because takeFinished() leaves entries with a running turn alone.
    std::ranges::find(entries_, turn.arrival, &Entry::arrival)->turns.erase(&queue);
}

bool Arrivals::postpone(const Queue& queue, const std::string& topic) {
    const auto entry = std::ranges::find_if(entries_, [&](const Entry& any) { return any.turns.contains(&queue); });
    if (entry == entries_.end() || !isMessage(*entry->arrival) || entry->arrival->envelope.topic != topic) return false;
    // begun_ falls only when no other listener has heard the message. Postponing twice in one turn
    // erases nothing the second time and leaves the count alone.
    if (entry->heardBy.erase(entry->turns.at(&queue))) begun_ -= entry->heardBy.empty();
    postponed_.insert(topic);
    return true;
}

std::vector<std::shared_ptr<const Arrival>> Arrivals::takeFinished() {
    std::vector<std::shared_ptr<const Arrival>> finished;
    // Counts the heard entries still ahead, so the walk ends at the last of them without visiting
    // the unheard rest. It has no check for the end of the list and relies on begun_ being exact.
    std::size_t toLookAt = begun_;
    for (auto entry = entries_.begin(); toLookAt > 0;) {
        toLookAt -= !entry->heardBy.empty();
        if (entry->heardBy.empty() || !entry->turns.empty() || isPostponed(*entry) || isDueToAny(*entry)) {
            ++entry;
            continue;
        }
        // The name is erased while the entry still holds its arrival, which the next line moves
        // away.
        names_.erase({entry->arrival->envelope.from, entry->arrival->envelope.key});
        finished.push_back(std::move(entry->arrival));
        entry = entries_.erase(entry);
        --begun_;
    }
    return finished;
}

}  // namespace qdn
