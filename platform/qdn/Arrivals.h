#pragma once

#include <list>
#include <map>
#include <set>

#include "platform/ether/Envelope.h"
#include "platform/queues/Queue.h"

namespace qdn {

// A message, a report or a receipt on its way to the delegates.
struct Arrival {
    ether::Envelope envelope;
    Bytes payload;
    std::uint64_t service = 0;  // of a report or a receipt: the one that sent, if it is of this life
    bool fromCourier = true;    // else the program has made it itself
    bool tellsOfSpace = false;  // a report that says only this, and only to that service
};

// One delegate of one service.
struct Listener {
    std::uint64_t service = 0;
    std::string topic;
    std::shared_ptr<Queue> queue;
    std::function<void(const Arrival&)> hear;
    std::uint64_t number = 0;
};

// What has come and not been heard by all whom it is for. Who that is gets decided as late as can be, so each queue
// hears things in the order in which they came, however delegates come and go. Only book-keeping; its Exchange guards
// it.
class Arrivals {
public:
    struct Turn {
        std::shared_ptr<const Arrival> arrival;
        std::function<void(const Arrival&)> hear;
    };

    std::uint64_t addListener(Listener listener);
    void removeListener(std::uint64_t number);
    std::vector<std::string> servedTopics() const;  // none while delivery is held

    void add(Arrival arrival);
    bool has(const ether::Envelope& envelope) const;

    std::vector<std::shared_ptr<Queue>> queuesWithWork() const;
    std::optional<Turn> beginTurn(const Queue& queue);
    void endTurn(const Queue& queue, const Turn& turn);
    // The topic's message that the queue is hearing counts as unheard, and none of the topic is due until resume().
    // False when it hears none.
    bool postpone(const Queue& queue, const std::string& topic);
    void resume(const std::string& topic) { postponed_.erase(topic); }
    std::vector<std::shared_ptr<const Arrival>> takeFinished();

    int holds = 0;

private:
    struct Entry {
        std::shared_ptr<const Arrival> arrival;
        std::set<std::uint64_t> heardBy;
        std::map<const Queue*, std::uint64_t> turns;  // that are running, with their listener
    };

    bool isPostponed(const Entry& entry) const;
    bool isDue(const Entry& entry, const Listener& listener) const;
    bool isDueToAny(const Entry& entry) const;

    std::vector<Listener> listeners_;
    std::uint64_t lastListener_ = 0;
    std::list<Entry> entries_;
    std::size_t begun_ = 0;  // entries that somebody has heard
    std::set<std::pair<ether::DeviceID, std::string>> names_;
    std::set<std::string> postponed_;
};

}  // namespace qdn
