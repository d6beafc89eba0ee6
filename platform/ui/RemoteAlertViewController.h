#pragma once

#include "platform/plinthos/RemoteAlertService.h"
#include "platform/plugins/ClassTable.h"
#include "platform/ui/ViewController.h"

// The root of one remote alert. It has no page of its own, but presents others. It is called in this order: configure,
// _willAppearInRemoteViewController(), the appearance calls with any buttons between them.
class PLUIRemoteAlertServiceViewController : public ui::ViewController {
public:
    virtual void configureWithContext(const PLSRemoteAlertConfigurationContext& context, Task completion);
    virtual void _willAppearInRemoteViewController() {}
    virtual void handleButtonActions(const std::vector<PLUIRemoteAlertButtonAction>& /*actions*/) {}

    std::shared_ptr<RemoteAlertProxy> _remoteViewControllerProxy;  // from before the configuration on
};

namespace ui {

using CardClasses = ClassTable<PLUIRemoteAlertServiceViewController>;

// nullptr for a class that is not listed.
std::shared_ptr<RemoteAlertContent> makeCard(const CardClasses& classes, const std::string& className,
                                             std::shared_ptr<RemoteAlertProxy> proxy);

// Lets the home process show these cards as long as the subscription is held.
Subscription serveCards(std::string service, CardClasses classes);

}  // namespace ui
