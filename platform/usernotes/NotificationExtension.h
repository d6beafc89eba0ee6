#pragma once

#include "platform/plinthos/Stage.h"
#include "platform/queues/Lifetime.h"
#include "platform/usernotes/UserNotification.h"

// A program that fills a notification when the user opens it. All of this belongs to the main queue.

struct NotificationExtensionContext : screen::Stage {
    virtual void setPreferredContentHeight(double points) = 0;                         // the width is the sheet's
    virtual void setNotificationActions(std::vector<NotificationAction> actions) = 0;  // at first the notification's
    virtual void dismissNotificationContentExtension() = 0;  // as if the user had cleared the notification
};

// One opening. It gets the notification, then appears; and gets it again whenever it is replaced, and each
// further one of its thread.
struct NotificationContentExtension : screen::Content {
    using Completion = std::function<void(NotificationResponseOption)>;

    virtual void didReceiveNotification(const NotificationRequest& notification) = 0;
    // A completion that is dropped counts as "stay".
    virtual void didReceiveNotificationResponse(const NotificationResponse&, Completion completion) {
        completion(NotificationResponseOption::dismissAndForward);
    }
};

using MakeNotificationExtension =
    std::function<std::shared_ptr<NotificationContentExtension>(std::shared_ptr<NotificationExtensionContext>)>;

// Serves the home process while the subscription is held. The manifest holds the service
// "com.velmar.usernotes.extension." plus the category. Each opening is an open transaction.
Subscription serveNotificationExtension(std::string_view category, MakeNotificationExtension make);
