#include "messaging/parleyd/OutdatedNotifications.h"

#include "platform/chatter/store/ProtectionMerge.h"
#include "platform/chatterbase/Names.h"
#include "platform/plinthos/HomeProcess.h"
#include "platform/queues/Program.h"

void OutdatedNotifications::remove() {
    // Until what came before the first unlock has joined the history, the store lacks one or the other.
    if (!plinthos::isRunning() || unprotectedDatabaseExists(hub_.program.device)) return;
    again_ = center_.has_value();
    if (again_) return;
    center_.emplace(kCHBTextAppBundleIdentifier, hub_.program.mainQueue);
    look();
}

void OutdatedNotifications::look() {
    center_->getDeliveredNotifications(lifetime_.guard([this](const std::vector<NotificationRequest>& delivered) {
        std::vector<std::string> outdated;
        for (const NotificationRequest& notification : delivered)
            if (isOutdated(notification)) outdated.push_back(notification.identifier);
        // The second look also shows that the removal has arrived.
        again_ |= !outdated.empty();
        if (!outdated.empty()) center_->removeNotificationsWithIdentifiers(std::move(outdated));
        hub_.program.mainQueue->async(lifetime_.guard([this] { finish(); }));
    }));
}

void OutdatedNotifications::finish() { std::exchange(again_, false) ? look() : center_.reset(); }

bool OutdatedNotifications::isOutdated(const NotificationRequest& notification) {
    const auto message = hub_.store.messages.itemWithGUID(notification.identifier);
    return message && (!*message || (*message)->timeRead != 0);
}
