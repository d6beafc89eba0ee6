#pragma once

#include "platform/progress/Progress.h"
#include "platform/values/Value.h"
#include "vuvidir/OperationKeys.h"

// The one progress that the user sees of a send, 100 units long. Where media are converted first, that takes the
// first 20 of them. Until it is published it only keeps track. Lives on the main queue.
class SendProgress {
public:
    ~SendProgress();

    // Only the first call that has all it needs counts. `caller` is for the log.
    void publish(std::string_view caller, const std::string& bundleID, const Dictionary& properties,
                 const std::string& personID, Task cancelled);
    // `converting` runs later, when the conversions that are under way first get on; it may destroy this object.
    // Once a receiver has been asked, a further conversion is not shown.
    void addConversion(std::shared_ptr<Progress> conversion, Task converting);
    void follow(SFOperationEvent event, const Dictionary& results);

private:
    void conversionChanged(const Task& converting);
    void dropConversions();
    void showTransfer(const Dictionary& results);

    const std::shared_ptr<Progress> progress_ = std::make_shared<Progress>();
    std::shared_ptr<Progress> conversionProgress_;  // while one is under way
    Subscription conversionObserver_;
    bool allowedWaiting_ = false, conversionNotified_ = false, hadConversion_ = false;
    Lifetime conversionChanges_;
};
