#pragma once

#include <list>

#include "platform/plinthos/SideButton.h"

// Who consumes the presses of the side button, and who keeps them from arming the system's wallet. Main queue.
class Buttons {
public:
    Subscription consume(int kind, int priority, int process, std::shared_ptr<plinthos::ButtonObserver> observer);
    Subscription suppressWalletPreArm(const std::string& reason, int process);

    void pressTwice(int kind, kondu::Reply<Error> done);  // answers when the consumer has dealt with it

private:
    struct Consumer {
        int kind, priority;
        std::shared_ptr<plinthos::ButtonObserver> observer;
    };

    std::list<Consumer> consumers_;  // the newest last
    int suppressions_ = 0;
    Lifetime lifetime_;
};
