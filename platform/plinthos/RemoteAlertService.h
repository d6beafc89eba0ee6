#pragma once

#include "platform/plinthos/RemoteAlert.h"
#include "platform/plinthos/Stage.h"
#include "platform/queues/Lifetime.h"
#include "platform/queues/Time.h"

// A card's side of a remote alert. All of it belongs to the main queue.

// How a card talks back to the home process. What it asks for ends with the alert. It takes calls at any time, also
// while the card disappears and afterwards, and never calls back from inside one.
struct RemoteAlertProxy : screen::Stage {
    virtual void setAllowsBanners(bool allows) = 0;        // else notifications wait; off at first
    virtual void setAllowsAlertItems(bool allows) = 0;     // only recorded: user alerts always lie on top
    virtual void setAllowsAlertStacking(bool allows) = 0;  // a later card lies above this one instead of waiting
    virtual void setDesiredHardwareButtonEvents(std::uint64_t events) = 0;
    virtual void setIdleTimerDisabled(bool disabled, std::string reason) = 0;
    virtual void setStatusBarHidden(bool hidden, Duration duration) = 0;
    // Both end the alert: the card disappears, and is let go.
    virtual void dismiss() = 0;
    virtual void invalidate() = 0;
};

// One card. It is called in this order: configure, will appear, appear(), any buttons and actions, disappear(). One
// whose alert ends before it has appeared is only let go.
struct RemoteAlertContent : screen::Content {
    virtual void configureWithContext(const PLSRemoteAlertConfigurationContext& context, Task completion) = 0;
    virtual void _willAppearInRemoteViewController() = 0;
    virtual void handleButtonActions(const std::vector<PLUIRemoteAlertButtonAction>& actions) = 0;
};

// Answers nullptr for a class that the program lacks.
using MakeRemoteAlert = std::function<std::shared_ptr<RemoteAlertContent>(const std::string& className,
                                                                          std::shared_ptr<RemoteAlertProxy> proxy)>;

// Lets the home process, and nobody else, show this program's cards, as long as the subscription is held. The service
// is one of the manifest's. Each card is an open transaction.
Subscription serveRemoteAlerts(std::string service, MakeRemoteAlert make);
