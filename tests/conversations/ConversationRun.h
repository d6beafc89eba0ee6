#pragma once

#include <set>

#include "platform/testing/Misfortunes.h"
#include "tests/conversations/TestConversations.h"

// One seed's course of events between Ann's two devices and Bob's, and the judgement of it.
class ConversationRun : TestConversations {
public:
    ConversationRun(std::uint64_t seed, std::map<std::string, int>& reached);

    void play();

private:
    struct Said {
        TestDevice* from;
        std::string guid, to, service;
        std::string file;  // what its attachment holds; empty: it has none
        int life = 0;      // how often its sender had started locked
        Instant at{};
    };

    bool chance(int percent) { return static_cast<int>(dice_.below(100)) < percent; }
    TestDevice& anyDevice() { return *devices_[dice_.below(devices_.size())]; }
    TestListener* readyApp(TestDevice& device);

    void step();
    void send();
    void readOrDelete();
    void disturb();
    void kill();
    void startLockedOrUnlock();
    void strike();
    void whileStoreIsHeld(const TestDevice& device, const Task& action);
    void killHelpers();
    void letSomeTasksRun();
    void mend();

    void noteWhatWasTold();
    bool mayBeDeleted(const TestDevice& device, const std::string& guid) const;
    void judge(const Said& said);
    void judgeOrder(const TestDevice& device);
    std::string afterwards();
    static const std::string& afterwardsInAKindWorld();
    void describeRest(Texts& seen);

    Random dice_;
    std::map<std::string, int>& reached_;
    const std::vector<TestDevice*> devices_{&ann, &annsOther, &bob};
    std::vector<TestListener*> listeners_;
    std::vector<Said> said_;
    std::set<std::string> toldAsSent_;
    Instant mendedAt_{};
    std::map<std::string, int> lockedStarts_;                                 // by device
    std::map<std::string, std::set<std::string>> askedToDelete_;              // by account
    std::map<std::string, std::set<std::string>> toldAsDeleted_;              // by device
    std::map<std::pair<std::string, std::string>, int> timesToldAsReceived_;  // by device and GUID
    Misfortunes misfortunes_;
};
