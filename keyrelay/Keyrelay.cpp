#include "keyrelay/Keyrelay.h"

#include "keyrelay/CKMainController.h"
#include "platform/queues/Program.h"
#include "platform/ui/Bundle.h"
#include "platform/ui/Window.h"

namespace {

// One opening of a notification: the controller in its window.
class KeyrelayOpening final : public NotificationContentExtension {
public:
    explicit KeyrelayOpening(const std::shared_ptr<NotificationExtensionContext>& context)
        : controller_(std::make_shared<CKMainController>(context)),
          window_(controller_, context, screen::styles::notification) {}

    void appear() override { window_.appear(); }
    void handle(const screen::Action& action) override { window_.handle(action); }
    void disappear() override { window_.disappear(); }
    void didReceiveNotification(const NotificationRequest& notification) override {
        controller_->didReceiveNotification(notification);
    }

private:
    const std::shared_ptr<CKMainController> controller_;
    ui::Window window_;
};

struct KeyrelayService {
    const Subscription serving = serveNotificationExtension(
        "kinvaleRemoteCategory", [](const auto& context) { return std::make_shared<KeyrelayOpening>(context); });
};

}  // namespace

void startKeyrelay() {
    ui::Bundle::setMain("Keyrelay");
    Program::current().shared<KeyrelayService>();
}
