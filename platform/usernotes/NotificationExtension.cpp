/*
 * Serves notification extensions to the home process, with one ServedExtension for each
 * connection. Calls from the host reach the content through it, and the content's wishes go back
 * through an ExtensionContext made on the same connection. When the connection ends, the content
 * is dropped.
 */
#include "platform/usernotes/NotificationExtension.h"

#include "platform/kondu/LauncherLine.h"
#include "platform/plinthos/Guest.h"
#include "platform/usernotes/NotificationProtocol.h"

namespace usernotes {
namespace {

class ExtensionContext final : public plinthos::HostedStage<NotificationExtensionContext, ExtensionHost> {
public:
    using HostedStage::HostedStage;

    void setPreferredContentHeight(double points) override { host_->setPreferredHeight(points); }
    void setNotificationActions(std::vector<NotificationAction> actions) override { host_->setActions(actions); }
    void dismissNotificationContentExtension() override { host_->dismiss(); }
};

// One opening; owned by its connection.
class ServedExtension final : public plinthos::ContentGuest<ExtensionGuest, NotificationContentExtension> {
public:
    // content_ belongs to the base class, so it is set in the body and not in an initializer list.
    explicit ServedExtension(std::shared_ptr<NotificationContentExtension> content) { content_ = std::move(content); }

    void receive(NotificationRequest request) override {
        // The content has its notification before it is shown. This runs again for each further
        // one.
        content_->didReceiveNotification(request);
        showContent();
    }

    void respond(NotificationResponse response, kondu::Reply<NotificationResponseOption, Error> reply) override {
        // The reply is copied into the completion, so the content may answer after this call has
        // returned.
        content_->didReceiveNotificationResponse(response, [reply](auto option) { reply(option, {}); });
    }

private:
    const Subscription transaction_ = kondu::LauncherLine::current()->beginLastingTransaction();
};

}  // namespace
}  // namespace usernotes

Subscription serveNotificationExtension(std::string_view category, MakeNotificationExtension make) {
    using namespace usernotes;
    return plinthos::serveHomeProcess(extensionService(category), [make](kondu::Connection& connection) {
        const auto opening = std::make_shared<ServedExtension>(make(std::make_shared<ExtensionContext>(connection)));
        connection.exportObject<ExtensionGuest>(opening);
        connection.invalidated = [opening] { opening->dropContent(); };
    });
}
