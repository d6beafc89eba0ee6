#pragma once

#include "platform/plugins/Gathery.h"
#include "platform/progress/Progress.h"
#include "platform/values/Error.h"
#include "vuvidir/OperationKeys.h"

// One send to a share target: turns the events of the kit's operation into those of a beaming sender and into a
// published progress. Lives on the main queue, in a shared_ptr, until it has said that it has concluded.
class LessonetSend : public std::enable_shared_from_this<LessonetSend> {
public:
    using Delegate = std::function<void(SFOperationEvent event, const Dictionary& results)>;

    LessonetSend(std::string personID, std::string clientBundleID, Dictionary properties, Delegate delegate);

    // Without a target it fails. `concluded` may come from inside the call.
    void start(GYKShareTarget* target, const Array& items, Task concluded);
    void cancel();

    static std::string operationNameForPersonID(const std::string& personID, const std::string& sessionID,
                                                const std::string& clientBundleID);
    std::string name() const;

private:
    std::shared_ptr<GYKSendOperation> makeOperation(GYKShareTarget& target, const Array& items);
    void operationStarted();
    void operationMadeProgress();
    void operationEnded();
    void copyUnitCounts();
    void fail(const Error& cause);
    void conclude(SFOperationEvent event);

    const std::string personID_, clientBundleID_;
    Dictionary results_;
    Delegate delegate_;
    Task concluded_;
    const std::shared_ptr<Progress> progress_ = std::make_shared<Progress>();
    std::shared_ptr<GYKSendOperation> operation_;
    Lifetime running_;
};

// The main subject of a description in JSON; any other text as it is.
std::optional<std::string> convertAdvancedDescriptionToSimple(const std::string& description);

// The main queue for the kit. What is posted once the lifetime has ended is dropped.
GYKQueue mainQueueForKit(const Lifetime& lifetime);
