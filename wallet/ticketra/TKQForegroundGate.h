#pragma once

#include "platform/plinthos/SideButton.h"
#include "platform/queues/Queue.h"

// What the app holds only while it is in front and active, and the work that waits for that. Lives on the main queue;
// owned by the app's delegate, which consumes the presses.
class TKQForegroundGate {
public:
    explicit TKQForegroundGate(PLSHardwareButtonEventConsumer& consumer);

    void setForegroundActive(bool active);
    void executeWhenApplicationForegroundActive(Task block);  // at once, if it is
    void destroyForegroundActiveResources();

private:
    void createForegroundActiveResources();
    void fetchSuppressionAssertion();
    void suppressionAssertionArrived(Subscription assertion);

    PLSHardwareButtonEventConsumer& consumer_;
    const std::shared_ptr<Queue> mainQueue_, backgroundQueue_;
    bool foregroundActive_ = false, foregroundActiveResourcesCreated_ = false;
    bool fetchingAsynchronousForegroundActiveResources_ = false, brightnessRampingAllowed_ = false;
    std::vector<Task> blocksQueuedForForegroundExecution_;
    Subscription inUseAssertion_, lockButtonObserver_, lockButtonAssertion_, fetchTask_;
    Lifetime lifetime_;
};
