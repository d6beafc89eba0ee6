#pragma once

#include "Daemon/auto-unlock/WeakObservers.h"
#include "platform/queues/Timer.h"
#include "platform/values/Value.h"

class SDAutoUnlockTransport;
struct SFAutoUnlockDevice;

// Hears how the user has answered an offer.
struct SDAutoUnlockNotificationsObserver {
    virtual ~SDAutoUnlockNotificationsObserver() = default;

    virtual void suggestionNotificationSetUpSelected() {}
    virtual void suggestionNotificationDismissed() {}
    virtual void suggestionNotificationTimedOut() {}
    virtual void setupRetryNotificationSetUpSelected() {}
    virtual void setupRetryNotificationDismissed() {}
    virtual void setupRetryNotificationTimedOut() {}
};

// The one place through which auto-unlock talks to the user. No class of device shows its offers and notices, so
// posting does nothing and calls no completion. For any queue of the daemon; it lives as long as that.
class SDAutoUnlockNotificationsManager : public std::enable_shared_from_this<SDAutoUnlockNotificationsManager> {
public:
    using Observer = SDAutoUnlockNotificationsObserver;

    static std::shared_ptr<SDAutoUnlockNotificationsManager> sharedManager();
    SDAutoUnlockNotificationsManager();

    void addObserver(const std::shared_ptr<Observer>& observer) { observers_.add(observer); }
    void removeObserver(const std::shared_ptr<Observer>& observer) { observers_.remove(observer); }
    void notifyObservers(void (Observer::*method)()) const;

    Dictionary authPromptInfo() const;
    void setPromptInfo(Dictionary info);

    void showUnlockedByDeviceNotificationWithDeviceID(const std::string& deviceID) const;  // only logs
    void showSuggestionNotificationWithDevice(const SFAutoUnlockDevice&) const {}
    void showSetupRetryNotificationWithDevice(const SFAutoUnlockDevice&) const {}
    void showAuthorizationRequestNotificationWithDeviceID(const std::string&,
                                                          const std::function<void(bool allowed, int error)>&) const {}
    void removeAuthorizationRequestNotification() const {}
    void showVantorUnlockedNotificationWithDuration(Duration) const {}
    void showFileBugloftNotificationWithCompletion(const Task&) const {}
    void dismissNotification() const {}

    void restartNotificationTimer(Duration delay);  // fires on the main queue
    void invalidateNotificationTimer() { notificationTimer_.cancel(); }

private:
    void handleNotificationTimerFired() const;

    const std::shared_ptr<SDAutoUnlockTransport> transport_;
    WeakObservers<Observer> observers_;
    Timer notificationTimer_;

    mutable std::mutex mutex_;
    Dictionary promptInfo_;
};
