/*
 * Registers an extension for the wallet transaction category and gives each opened notification
 * its own controller and window. Appearing, disappearing and screen actions go to the window,
 * while the notification itself and the user's response go straight to the controller. Window and
 * controller share the context that the opening was made with.
 */
#include "wallet/tallynote/Tallynote.h"

#include "platform/passes/WalletConstants.h"
#include "platform/queues/Program.h"
#include "platform/ui/Window.h"
#include "wallet/tallynote/WalletTransactionNotificationContentViewController.h"

namespace {

// One opening of a notification: the controller in its window.
class TallynoteOpening final : public NotificationContentExtension {
public:
    explicit TallynoteOpening(const std::shared_ptr<NotificationExtensionContext>& context)
        : controller_(std::make_shared<WalletTransactionNotificationContentViewController>(
              context, Program::current().shared<WalletPaymentService>())),
          window_(controller_, context, screen::styles::notification) {}

    void appear() override { window_.appear(); }
    void handle(const screen::Action& action) override { window_.handle(action); }
    void disappear() override { window_.disappear(); }

    void didReceiveNotification(const NotificationRequest& notification) override {
        controller_->didReceiveNotification(notification);
    }

    void didReceiveNotificationResponse(const NotificationResponse& response, Completion completion) override {
        controller_->didReceiveNotificationResponse(response, std::move(completion));
    }

private:
    // Declared before window_, whose constructor takes it, because members are built in the order
    // of their declaration.
    const std::shared_ptr<WalletTransactionNotificationContentViewController> controller_;
    ui::Window window_;
};

// Keeps the subscription as a member, so that it lives as long as the shared instance that
// startTallynote asks the program for.
struct TallynoteService {
    const Subscription serving = serveNotificationExtension(WalletTransactionNotificationCategory, [](auto context) {
        return std::make_shared<TallynoteOpening>(context);
    });
};

}  // namespace

void startTallynote() { Program::current().shared<TallynoteService>(); }
