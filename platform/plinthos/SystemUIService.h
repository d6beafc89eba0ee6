#pragma once

#include "platform/kondu/Interface.h"
#include "platform/plinthos/Stage.h"
#include "platform/queues/Lifetime.h"

// What a system-UI service answers under its own name.
struct SystemUIServiceProtocol {
    virtual ~SystemUIServiceProtocol() = default;
    virtual void startThisPleaseWithCallback(kondu::Reply<Error> callback) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SystemUIServiceProtocol>();

// These belong to the main queue, and last as long as the subscription is held.

// Answers the call above on one of the manifest's services. Since that starts the program, there is no more to do.
Subscription serveSystemUI(std::string service);

// A window above the cards, which takes no focus and lets taps beside its pages through. The program needs
// plinthos::alertsEntitlement. The content appears before this returns, and disappears when the subscription is
// cancelled or the home process ends.
Subscription openSystemUIWindow(const screen::MakeContent& make);
