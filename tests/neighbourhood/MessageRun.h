#pragma once

#include <deque>
#include <set>

#include "platform/testing/Misfortunes.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

// One seed's course of events among three own devices, and the judgement of it.
class MessageRun : TestNeighbourhood {
public:
    MessageRun(std::uint64_t seed, std::map<std::string, int>& reached);

    void play();

private:
    using Event = TestCorrespondent::Event;

    struct Sent {
        std::size_t from, to;
        std::string identifier, topic, queueOne;
        int route;  // the higher, the more it asks for
        bool wantsReceipt, fireAndForget, nonWaking;
        bool crashesItsReader, isPutOff;  // when it is heard first
        bool toBoth;                      // the report and the receipt are about `to` alone
        Instant deadline;
        int life = 0;  // of its sender; 0: it died before it could send
        Instant time{};
        bool disturbed = false;  // its answer may have been lost

        bool goesTo(std::size_t device) const { return to == device || (toBoth && from != device); }
        unsigned hearings() const { return crashesItsReader || isPutOff ? 2 : 1; }
    };

    bool chance(int percent) { return static_cast<int>(dice_.below(100)) < percent; }
    std::size_t anyDevice() { return dice_.below(devices_.size()); }
    std::size_t anyBut(std::size_t device) { return (device + 1 + dice_.below(2)) % devices_.size(); }

    std::size_t otherThan(std::size_t one, std::size_t two) const { return devices_.size() - one - two; }

    void step();
    void send();
    void changeKeychain();
    void changeRoutes();
    void kill();
    void strike();
    void noteDisturbance();  // outcomes that are under way may be lost, or come too early by a clock that is set
    void letSomeTasksRun();
    void mend();

    // Whether what a program said or heard then is lost or comes again if the program dies: its disk was full, or its
    // courierd died in the same moment.
    bool mayBeForgotten(std::size_t device, Instant when) const;
    std::vector<const Event*> eventsAbout(const Sent& sent, Event::Kind kind);
    void judge(std::size_t number);
    void judgeOrder(std::size_t device);
    std::vector<std::string> afterwards();
    static const std::vector<std::string>& afterwardsInAKindWorld();
    std::size_t lettersLeftIn(const Path& folder);

    Random dice_;
    std::map<std::string, int>& reached_;
    std::vector<TestDevice*> devices_;
    std::deque<TestCorrespondent> people_;
    std::vector<Sent> sent_;
    std::set<std::pair<std::size_t, Instant>> readerCrashes_, courierKills_;
    std::optional<Misfortunes> misfortunes_;
};
