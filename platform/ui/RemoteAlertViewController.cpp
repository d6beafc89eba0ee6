/*
 * Connects remote alerts to view controllers. For each request makeCard() looks the class up by
 * name, gives the new controller its proxy and wraps it in a CardContent. That wrapper sends
 * configuration and button presses to the controller itself, but appearance and screen actions to
 * the window around it.
 */
#include "platform/ui/RemoteAlertViewController.h"

#include "platform/ui/Window.h"

// Runs the completion at once. An override that does not call this one has to run it itself.
void PLUIRemoteAlertServiceViewController::configureWithContext(const PLSRemoteAlertConfigurationContext&,
                                                                Task completion) {
    if (completion) completion();
}

namespace ui {
namespace {

class CardContent final : public RemoteAlertContent {
public:
    // Needs a controller that is not null and already has its proxy, since the window is given the
    // proxy here.
    explicit CardContent(std::shared_ptr<PLUIRemoteAlertServiceViewController> controller)
        : controller_(*controller), window_(controller, controller->_remoteViewControllerProxy) {}

    void configureWithContext(const PLSRemoteAlertConfigurationContext& context, Task completion) override {
        controller_.configureWithContext(context, std::move(completion));
    }
    void _willAppearInRemoteViewController() override { controller_._willAppearInRemoteViewController(); }
    void handleButtonActions(const std::vector<PLUIRemoteAlertButtonAction>& actions) override {
        controller_.handleButtonActions(actions);
    }
    void appear() override { window_.appear(); }
    void handle(const screen::Action& action) override { window_.handle(action); }
    void disappear() override { window_.disappear(); }

private:
    PLUIRemoteAlertServiceViewController& controller_;
    Window window_;
};

}  // namespace

std::shared_ptr<RemoteAlertContent> makeCard(const CardClasses& classes, const std::string& className,
                                             std::shared_ptr<RemoteAlertProxy> proxy) {
    const auto controller = classes.make(className);
    if (!controller) return nullptr;
    // Has to come before CardContent is made, whose constructor reads the proxy from the
    // controller.
    controller->_remoteViewControllerProxy = std::move(proxy);
    return std::make_shared<CardContent>(controller);
}

Subscription serveCards(std::string service, CardClasses classes) {
    return serveRemoteAlerts(std::move(service), [classes = std::move(classes)](const auto& className, auto proxy) {
        return makeCard(classes, className, std::move(proxy));
    });
}

}  // namespace ui
