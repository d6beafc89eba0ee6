#pragma once

#include <map>

#include "platform/plinthos/StandingLine.h"
#include "platform/usernotes/NotificationProtocol.h"

struct UserNotificationCenterDelegate {
    virtual ~UserNotificationCenterDelegate() = default;
    // The notification has gone by then.
    virtual void didReceiveResponse(const NotificationResponse& response) = 0;
    virtual void openSettingsForNotification(const NotificationRequest&) {}
};

// The notifications of one bundle identifier, for a program with plinthos::notificationsEntitlement. They outlive the
// centre, but not the home process: when that ends, the delegate hears the dismiss action for each that was added here.
// Only adding starts the home process. Belongs to its queue, where completions and the delegate's calls come.
class UserNotificationCenter : private usernotes::CenterObserver {
public:
    using Done = std::function<void(Error)>;

    UserNotificationCenter(std::string bundleIdentifier, std::shared_ptr<Queue> queue);

    UserNotificationCenterDelegate* delegate = nullptr;  // outlives the centre

    void requestAuthorization(std::function<void(bool granted)> done);

    // Replaces one with the same identifier.
    void addNotificationRequest(NotificationRequest request, Done done = {});
    // Fails for one that has gone.
    void replaceContentForRequestWithIdentifier(std::string identifier, NotificationContent content, Done done = {});

    // Pending and delivered ones alike. The delegate hears nothing of it.
    void removeNotificationsWithIdentifiers(std::vector<std::string> identifiers);
    void removeAllNotifications();

    void getDeliveredNotifications(std::function<void(std::vector<NotificationRequest>)> done);

private:
    void responded(NotificationResponse response) override;
    void removed(std::string identifier) override;
    void homeProcessEnded();
    void remove(std::optional<std::vector<std::string>> identifiers);
    void later(Task task);

    const std::shared_ptr<Queue> queue_;
    std::map<std::string, NotificationRequest> added_;  // follows the home process's word, in its order
    plinthos::StandingLine line_;
    Lifetime lifetime_;
};
