#pragma once

#include <atomic>
#include <deque>

#include "platform/kondu/Connection.h"
#include "platform/log/Log.h"
#include "platform/qdn/Arrivals.h"
#include "platform/qdn/Roster.h"
#include "platform/qdn/Sends.h"
#include "platform/queues/Timer.h"

namespace qdn {

inline constexpr Log qdnLog{"qdn"};

// A program's one connection to courierd, shared by all its QDN services. It connects when there is something to send,
// or when it serves a topic and courierd runs anyway. What courierd has not answered is said again on the next
// connection, which the launcher keeps even if the program ends meanwhile. For any thread.
class Exchange : public std::enable_shared_from_this<Exchange> {
public:
    Exchange();
    void published();

    bool mayUse(std::string_view topic) const;
    std::uint64_t newServiceNumber() { return ++lastService_; }

    Subscription listen(Listener listener);
    Subscription hold();
    void postpone(const std::string& topic, Duration pause);
    Result<std::string> send(std::uint64_t service, ether::Envelope common, Bytes payload,
                             const std::vector<std::string>& destinations, const Dictionary& options);
    void withdraw(const std::string& beginning);

    Roster roster;

private:
    struct Receiver;
    using Lock = std::unique_lock<std::mutex>;

    // A service that was refused for lack of space, and for how much.
    struct Starved {
        std::string topic;
        std::size_t size;
        Subscription backlogChanges;
    };

    template <class Change>
    auto locked(Change change);
    void proceedLocked();
    void connectLocked();
    void lostLocked();
    void postLocked(const Posting& posting);
    void noteLocked(const Deed& deed);
    void receiveLocked(ether::Envelope envelope, Bytes payload);
    bool failLocked(const std::string& key, ether::Outcome outcome);
    void expireLocked();
    bool hasRoomLocked(const std::string& topic, std::size_t size);
    void tellOfSpaceLocked();
    void takeTurn(const Queue& queue);

    Program& program_;
    const std::shared_ptr<kondu::LauncherLine> line_;
    const std::shared_ptr<Queue> queue_;
    const NotifyName courierStays_;
    std::atomic<std::uint64_t> lastService_ = 0;

    std::mutex mutex_;
    Sends sends_;
    Arrivals arrivals_;
    std::set<const Queue*> awaitingTurn_;
    std::map<std::uint64_t, Starved> starved_;
    std::set<Deed> unanswered_;
    // Keys of sends that have failed here. Until a delegate has heard so, courierd keeps a report for the next life.
    std::set<std::string> failed_;

    std::shared_ptr<kondu::Connection> connection_;
    std::shared_ptr<CourierMessages> courier_;
    std::deque<Task> onceHandled_;  // one for each call that courierd has not confirmed
    int losses_ = 0;                // since courierd has last answered a greeting
    std::vector<std::string> served_;
    Subscription courierChanges_;
    std::optional<Timer> expiry_, pause_;
};

}  // namespace qdn
