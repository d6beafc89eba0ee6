#pragma once

#include <set>

#include "tests/conversations/TestConversations.h"

// One seed's year of a group, and the judgement of what is left of it. Five people come and go, write, and give it
// other names; they are away, lose a phone and get another, and correct their addresses.
class GroupRun : TestConversations {
public:
    GroupRun(std::uint64_t seed, std::map<std::string, int>& reached);

    void play();

private:
    using People = std::set<std::size_t>;  // places in people_

    struct OwnDevice {
        TestDevice* device;
        Instant since{};
        bool isLost = false;
    };
    struct Person {
        std::string name, address;
        std::vector<OwnDevice> devices;
        int corrections = 0;
    };
    struct Absence {
        enum class How { off, offline, locked, lost };  // another comes for one that is lost
        std::size_t who;
        TestDevice* device;
        How how;
        Date until;
    };
    // What somebody has said in the group: a message, or a change.
    struct Said {
        TestDevice* from;
        std::string guid;
        Instant at{};
        std::optional<Instant> sentAt{};
        bool isOver = false;  // it was sent, or given up
    };
    struct Message : Said {
        std::string file;
        People must, may;  // who is to have it, and who may: by its author's list until it was sent
    };
    struct Change : Said {
        std::string address;  // whom it is about, unless it is the name
        bool isIn = false;
        std::string name;
    };
    struct Arrivals {
        std::int64_t lastRow = 0;
        std::vector<std::pair<Instant, MessageTime>> messages;  // when each came, and its date there
        std::optional<Instant> outSince;                        // of the group, by this device's list
    };

    bool chance(int percent) { return static_cast<int>(dice_.below(100)) < percent; }
    template <class Choices>
    auto& oneOf(Choices& choices) {
        return choices[dice_.below(choices.size())];
    }

    void tell(const TestDevice& device, const std::string& what, const std::string& more = {});

    void step();
    void write(std::size_t who, TestDevice& device);
    void add(std::size_t who, TestDevice& device);
    void remove(std::size_t who, TestDevice& device);
    void leave(std::size_t who, TestDevice& device);
    void rename(std::size_t who, TestDevice& device);
    void correctAddress(std::size_t who);
    void beAway(std::size_t who, TestDevice& device);
    void loseOne(std::size_t who);

    void change(TestDevice& device, const std::string& request, Array leading, Change change);
    Date after(Duration time) const { return world.engine.wallTime().plusSeconds(toSeconds(time)); }
    void pass(Duration time);
    void waitUntil(Date when);
    void end(const Absence& absence);
    void note();  // what each device that is on shows now
    void noteSent(Chatterstore& store, const TestDevice& device, const People& members);
    void noteArrivals(Chatterstore& store, const TestDevice& device, bool isOut);
    bool isAway(const TestDevice& device) const;
    bool canBeUsed(const TestDevice& device) const;
    bool isComplete(const Person& person) const;  // all his devices are here and online
    std::vector<TestDevice*> devicesOf(std::size_t who) const;

    // By this device's list, its user too; nobody if he is out of it.
    People membersOn(std::size_t who, const TestDevice& device) const;
    People membersOf(std::size_t who, const IMDChat& chat) const;
    People members() const;  // as the latest word about each has it
    bool wasInSince(std::size_t who, Instant when) const;
    std::string name() const;
    std::string namesOf(const People& people) const;

    enum class Devices { all, old };
    void judgeLists(Devices which);
    void judgeMessagesOf(std::size_t who);
    void judgeLastRound();

    Random dice_;
    std::map<std::string, int>& reached_;
    MemoryLog log_;
    std::vector<Person> people_;
    std::vector<Absence> absences_;
    std::vector<Message> messages_;
    std::vector<Change> changes_;
    std::map<const TestDevice*, Arrivals> arrivals_;
};
