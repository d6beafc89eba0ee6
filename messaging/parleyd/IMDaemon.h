#pragma once

#include "messaging/parleyd/Broadcasting.h"
#include "messaging/parleyd/Conferencing.h"
#include "messaging/parleyd/DaemonProperties.h"
#include "messaging/parleyd/Dispatcher.h"
#include "messaging/parleyd/IMDReplayController.h"
#include "messaging/parleyd/ListenerRegistry.h"
#include "messaging/parleyd/ListenerSetups.h"
#include "messaging/parleyd/OutdatedNotifications.h"
#include "messaging/parleyd/ParentalControls.h"
#include "messaging/parleyd/RequestTable.h"
#include "messaging/parleyd/nimbase/Nimbase.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatterbase/IMSystemMonitor.h"

// The messaging daemon: it owns the messaging service and all that stands between that and its listeners, loads them in
// order, and ends the program. Lives on the main queue.
class IMDaemon final : public IMDaemonProtocol, public IMSystemMonitorListener {
public:
    static IMDaemon& sharedDaemon();
    // Makes the program's daemon, publishes it, and only then lets it call anybody. False while the device stops.
    static bool create();

    IMDaemon();

    // These three end the program only if no listener is registered.
    void shutdown();
    void terminate() { terminateForcingIfNeeded(Force::no); }
    void systemWillShutdown() override;
    enum class Force { no, yes };
    void terminateForcingIfNeeded(Force force);

    void systemDidFinishMigration() override;
    void systemRestoreStateDidChange() override;
    void _deviceCapabilitiesChanged();
    void _importFinished();

    using IMDaemonProtocol::broadcasterWithID;
    Broadcaster broadcasterWithMessageContext(Context context = {}) override;
    Broadcaster broadcasterWithID(const std::string& listenerID, const std::string& service, Context context) override;
    Broadcaster broadcasterForListenersWithCapabilities(Capabilities mask, Context context = {}) override;
    Broadcaster broadcasterForListenersWithCapabilities(Capabilities mask, const std::string& service,
                                                        Context context) override;
    Broadcaster broadcasterForChatDatabaseListenersWithMessageContext(Context context = {}) override;
    void emptyBroadcasterInvocationQueue(Deliver deliver, Capabilities mask, Context context = {}) override;
    bool shouldQueueBroadcasterInvocationsForCapability(Capabilities mask) const override;
    void launchListenerForCapability(Capabilities mask) override;
    void postSetupToAllListeners() override { setups_.postSetupToAllListeners(); }

    bool hasListeners() const override { return listeners.hasListeners(); }
    bool hasMessagesListener() const override { return listeners.hasMessagesListener(); }
    bool haveAnyListenersWithCap(Capabilities mask) const override { return listeners.haveAnyListenersWithCap(mask); }

    const Dictionary& properties() const override { return properties_.properties(); }
    const Dictionary& persistentProperties() const override { return properties_.persistentProperties(); }
    void _setValueOfPersistentProperty(const Value& value, const std::string& name) override;

    CallCapabilities vcCapabilities() const override { return conferencing_.vcCapabilities(); }
    CallCapabilities vcCapabilitiesForListenerID(const std::string& listenerID) const override;

    bool isSetup() const override { return stage_ == Stage::setUp; }
    ParentalControlsProtocol& parentalControls() override { return parentalControls_; }

    const Dispatcher& dispatcher() const { return dispatcher_; }

    ListenerRegistry listeners;

private:
    enum class Stage { waitingForDevice, loading, setUp };

    void init();
    void observeCallLaunchRequests();

    void _loadDaemon();
    void _loadServices();
    void _loadAccounts();
    Result<void> readSettings();
    void chatsLoaded();
    void _setupComplete();
    void _postAliveNotification();
    void handleInconsistency();

    void listenerRemoved();
    void refreshSessions();
    void _terminate();

    // The hub's sessions use these until they are gone, so they come before it.
    Broadcasting broadcasting_;
    DaemonProperties properties_;
    Conferencing conferencing_;

public:
    Chatterhub hub;

private:
    ParentalControls parentalControls_{hub.accounts};
    OutdatedNotifications outdatedNotifications_{hub};
    Nimbase nimbase_{hub, listeners};
    IMDReplayController replay_{hub};
    Dispatcher dispatcher_{*this, hub, nimbase_.engine, listeners,
                           requestTable(setups_, properties_, conferencing_, replay_, nimbase_)};
    ListenerSetups setups_{hub, listeners, broadcasting_, dispatcher_};
    IMDaemonCallInterface grantPort_{setups_};

    Stage stage_ = Stage::waitingForDevice;
    Timer loadRetry_;
    std::vector<Subscription> observations_;
    Lifetime lifetime_;
};
