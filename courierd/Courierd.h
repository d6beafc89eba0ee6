#pragma once

#include "courierd/Parts.h"
#include "platform/ether/CourierState.h"
#include "platform/launch/NotifyName.h"
#include "platform/queues/Timer.h"
#include "platform/settings/SettingsFile.h"

namespace courierd {

// A device's end of the neighbourhood: runs the parts, and ends its program when the device has no account, no pairing
// and nothing waiting. Lives on the main queue.
class Courierd {
public:
    Courierd(std::shared_ptr<Queue> queue, Device& device, const std::vector<MakePart>& parts);

private:
    void startParts();
    void lookAtNumber();
    void lookAtAccount();
    bool recordAccount();  // whether it is another than the one on record
    void reconsider();

    std::vector<MakePart> missing_;
    Timer retry_;
    std::pair<std::string, std::string> account_;
    ether::Storage storage_;
    const SettingsFile accountRecord_{storage_.folder / "account.plist", WhenDamaged::startAfresh};
    Peers peers_;
    Context context_;
    std::vector<std::unique_ptr<Part>> parts_;
    bool introduced_ = false;  // each device tells the neighbourhood of itself once, so that people can name it
    bool started_ = false;
    const NotifyName stays_{ether::courierStaysName};
    Subscription staying_, accountChanges_;
};

void startCourierd();

}  // namespace courierd
