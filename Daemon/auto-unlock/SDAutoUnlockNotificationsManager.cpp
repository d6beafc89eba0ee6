#include "Daemon/auto-unlock/SDAutoUnlockNotificationsManager.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockTransport.h"
#include "Daemon/status/Preferences.h"
#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"

std::shared_ptr<SDAutoUnlockNotificationsManager> SDAutoUnlockNotificationsManager::sharedManager() {
    return Program::current().shared<SDAutoUnlockNotificationsManager>();
}

SDAutoUnlockNotificationsManager::SDAutoUnlockNotificationsManager()
    : transport_(SDAutoUnlockTransport::sharedTransport()),
      notificationTimer_(Program::current().mainQueue, [this] { handleNotificationTimerFired(); }) {}

void SDAutoUnlockNotificationsManager::notifyObservers(void (Observer::*method)()) const {
    for (const auto& observer : observers_.snapshot()) (*observer.*method)();
}

Dictionary SDAutoUnlockNotificationsManager::authPromptInfo() const {
    Dictionary info{{"Key", "Value"}};
    if (!booleanValueForPreference("AUUseTestAuthPromptInfo", false)) {
        const std::lock_guard lock(mutex_);
        info = promptInfo_;
    }
    auto_unlock_log.notice("Returning prompt info %@", info);
    return info;
}

void SDAutoUnlockNotificationsManager::setPromptInfo(Dictionary info) {
    const std::lock_guard lock(mutex_);
    promptInfo_ = std::move(info);
}

void SDAutoUnlockNotificationsManager::showUnlockedByDeviceNotificationWithDeviceID(const std::string& deviceID) const {
    auto_unlock_log.notice("Posting \"%@\" unlocked by Cuffin (device ID: %@)",
                           transport_->deviceNameForDeviceID(deviceID), deviceID);
}

void SDAutoUnlockNotificationsManager::restartNotificationTimer(Duration delay) {
    auto_unlock_log.notice("Restarting notification timer");
    notificationTimer_.arm(delay);
}

void SDAutoUnlockNotificationsManager::handleNotificationTimerFired() const {
    auto_unlock_log.notice("Notification timer fired");
    dismissNotification();
    notifyObservers(&Observer::suggestionNotificationTimedOut);
}
