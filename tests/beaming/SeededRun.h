#pragma once

#include <set>

#include "platform/queues/Semaphore.h"
#include "platform/testing/Misfortunes.h"
#include "tests/beaming/Plan.h"
#include "tests/beaming/SendingUser.h"

// Plays a plan from Desk to Sofa, judges how it has ended, and sends once more without any disturbance.
// What is wrong fails the running test.
class SeededRun {
public:
    explicit SeededRun(Plan plan);

    void play();

    std::set<std::string> reached;  // the ends that it came to, and the mishaps that hit a send under way
    std::string course;             // what happened when, as far as the users saw it

private:
    void prepareDevices();
    void noteCourse();

    bool hasPassed(Plan::Milestone milestone) const;
    void waitFor(const Plan::Disturbance& disturbance);
    void disturb(const Plan::Disturbance& disturbance);
    void strike();
    void mendAll();
    void awaitBothEnds();

    void checkSender();
    void checkReceiver();
    void checkItems();
    void checkLibrary();
    std::vector<std::string> afterwards();
    const std::vector<std::string>& afterwardsInAKindWorld() const;

    const Plan plan_;
    const Items items_ = plan_.itemsAsTheyArrive();
    TwoDevices both_{plan_.profile, plan_.seed};
    TestWorld& world_ = both_.world;
    const Semaphore news_{world_.engine};
    std::optional<SendingUser> sender_;
    std::optional<ReceivingUser> receiver_;

    std::optional<Misfortunes> misfortunes_;
    std::vector<Task> mends_;
    bool senderLeft_ = false;            // its app cancelled or was killed, and so hears of no end
    bool receiverDroppedLinks_ = false;  // the user of Sofa, who had accepted them
};
