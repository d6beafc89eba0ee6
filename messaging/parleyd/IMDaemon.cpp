#include "messaging/parleyd/IMDaemon.h"

#include "messaging/parleyd/AppLaunching.h"
#include "messaging/parleyd/FirstLaunch.h"
#include "messaging/parleyd/standins/NimbaseSettings.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatterbase/DaemonFacts.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/launch/NotifyName.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/plugins/Resources.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Text.h"

namespace {

constexpr Duration deviceReadyRetry = 15s;

void recordCreationOf(std::initializer_list<const char*> classes) {
    for (const char* name : classes) recordCall(name, "sharedInstance");
}

}  // namespace

IMDaemon& IMDaemon::sharedDaemon() { return static_cast<IMDaemon&>(::sharedDaemon()); }

bool IMDaemon::create() {
    if (IMSystemMonitor::sharedInstance().systemIsShuttingDown()) {
        warning_log.warning("System is shutting down, not creating daemon");
        return false;
    }
    const Facts device = Facts().snapshot();
    messaging_log.info(
        "parleyd launching (%{public}@)",
        join({device.get(facts::modelCode), device.get(facts::systemVersion), device.get(facts::systemBuild)}, ", "));
    if (device.get(facts::internalBuild))
        messaging_log.info("parleyd built %{public}s %{public}s", device.get(facts::systemVersion),
                           device.get(facts::systemBuild));

    const auto daemon = std::make_shared<IMDaemon>();
    Program::current().publish<IMDaemonProtocol>(daemon);
    daemon->init();
    return true;
}

IMDaemon::IMDaemon()
    : listeners([this] { listenerRemoved(); }),
      broadcasting_(listeners, hub),
      properties_(*this, listeners,
                  [this](Context context) {
                      refreshSessions();
                      conferencing_.tellListeners(context);
                  }),
      conferencing_(*this, listeners, [this] { refreshSessions(); }),
      hub(*this, Program::current()),
      loadRetry_(Program::current().mainQueue, [this] { _loadDaemon(); }) {}

void IMDaemon::init() {
    IMSystemMonitor& system = IMSystemMonitor::sharedInstance();
    messaging_log.info("Setting up Message store");
    recordCreationOf({"IMCallMonitor"});
    observeCallLaunchRequests();
    recordCall("IMKeychain", "registerForNotifications");
    observations_.push_back(system.addListener(*this));
    recordCall("VisaviDeviceSupport", "registerForInternalTelephonyNotifications");
    recordCreationOf({"IMDIncomingCallFilterServer", "IMDTwoFactorAuthenticationServer", "IMNowPlayingController"});
    recordCall("IMNetworkChangeNotifier", "enableNotifications");
    parentalControls_.start();
    observations_.push_back(
        Facts().observe(facts::deviceReady, Program::current().mainQueue, [this] { _deviceCapabilitiesChanged(); }));
    _loadDaemon();

    recordCreationOf({"IMDStickerRegistry", "IMDQuickSwitchController"});
    if (Facts().get(facts::internalBuild)) recordCall("IMRecentItemsList", "deleteFirstLaunchEntries");
    if (!system.isUnderFirstDataProtectionLock()) recordCall("IMDReplayController", "deleteReplayDatabase");
    hub.countsMayHaveChanged = lifetime_.guard([this] { outdatedNotifications_.remove(); });
    hub.inconsistencyHandler = lifetime_.guard([this] { handleInconsistency(); });
    recordCreationOf({"IMDLegacyDTController"});
    _setupSnapfind();
    messaging_log.info("Init complete");
    nimbase_.start();
}

void IMDaemon::observeCallLaunchRequests() {
    const auto observe = [this](const char* name, const char* kind, Capabilities role) {
        observations_.push_back(NotifyName(name).observe(Program::current().mainQueue, [this, kind, role] {
            messaging_log.info("Telephony request to launch %{public}s listener, launching", kind);
            launchListenerForCapability(role);
        }));
    };
    observe("com.velmar.private.telephony.visavi_launchnotification", "VC", kCHBListenerCapVelmarVC);
    observe("com.velmar.private.telephony.visavi_audio_launchnotification", "AC", kCHBListenerCapVelmarAC);
}

void IMDaemon::_loadDaemon() {
    if (stage_ != Stage::waitingForDevice) return;
    messaging_log.info("Trying to load up the daemon");
    if (!Facts().get(facts::deviceReady)) {
        loadRetry_.arm(deviceReadyRetry);
        return warning_log.warning("Device is not yet ready, we'll wait for it to come alive");
    }
    loadRetry_.cancel();
    stage_ = Stage::loading;
    Program::current().mainQueue->async(lifetime_.guard([this] {
        messaging_log.info("Load complete, bringing up services");
        _loadServices();
    }));
}

void IMDaemon::_deviceCapabilitiesChanged() {
    if (isSetup()) return;
    messaging_log.info("Loading daemon, capabilities changed");
    _loadDaemon();
}

void IMDaemon::_loadServices() {
    const std::vector<Path> paths = plugInPathsWithExtension("parleyservice");
    messaging_log.info("Loading services at path: %{public}@", join({paths.begin(), paths.end()}, ", "));
    for (const Path& path : paths) {
        messaging_log.info("   Found service at path: %{public}@", path);
        hub.services.registerSessionClassWithBundle(path);
    }
    _loadAccounts();
}

void IMDaemon::_loadAccounts() {
    messaging_log.info("Loading accounts");
    if (const Result<void> read = readSettings(); !read) {
        warning_log.warning("Ending, since the settings cannot be read: %{public}@", read.error());
        return Program::current().exit(1);
    }
    messaging_log.info("Loading parental controls");
    parentalControls_.updateAccountActivation();
    messaging_log.info("Loading chat registry");
    hub.chats.loadChatsWithCompletion(lifetime_.guard([this] { chatsLoaded(); }));
}

// From then on the last values stay.
Result<void> IMDaemon::readSettings() {
    TRY(properties_.load());
    TRY(hub.blocked.load());
    return hub.accounts.load();
}

void IMDaemon::chatsLoaded() {
    messaging_log.info("Loading transfers");  // they lie in the store, and are read when they are asked for
    messaging_log.info("Kicking off auto reconnect");
    for (IMDServiceSession* session : hub.accounts.activeSessions()) session->autoReconnect();
    _setupComplete();
}

void IMDaemon::_setupComplete() {
    messaging_log.info("Setting up location sharing monitoring");
    recordCreationOf({"IMDLocationSharingController"});
    nimbase_.engine.broadcastNimbaseStateAfterFetchingAccountStatus();
    messaging_log.info("Setup complete");
    stage_ = Stage::setUp;
    messaging_log.info("Opening up the grant port");
    grantPort_.acceptIncomingGrantRequests();
    messaging_log.info("Now accepting grants, setup complete");
    // The main queue has no thread of its own.
    if (Defaults(messagingDaemonIdentifier).boolean("LowerThreadPriority").value_or(false))
        recordCall("MainThread", "setPriority:", {20});
    _postAliveNotification();
    setPreviewTranscodingDefault();
}

void IMDaemon::_postAliveNotification() {
    NotifyName(kCHBDaemonLaunchedDistNotification).post();
    NotificationCenter::current()->post(kCHBDaemonFinishedLaunchingNotification);
}

void IMDaemon::handleInconsistency() {
    messaging_log.info("Told that our state is inconsistent; reloading accounts and forcing clients to reconnect");
    (void)hub.accounts.load();
    for (IMDServiceSession* session : hub.accounts.activeSessions()) session->autoReconnect();
    _postAliveNotification();
}

void IMDaemon::listenerRemoved() {
    conferencing_.refreshServiceCapabilities();
    properties_.pruneProperties();
    conferencing_.tellListeners();
    if (IMSystemMonitor::sharedInstance().systemIsShuttingDown()) terminate();
}

void IMDaemon::refreshSessions() {
    for (IMDServiceSession* session : hub.accounts.activeSessions()) session->refreshServiceCapabilities();
}

void IMDaemon::shutdown() {
    messaging_log.info("parleyd shutting down");
    terminate();
}

void IMDaemon::systemWillShutdown() {
    messaging_log.info("System shutting down, going away");
    terminate();
}

void IMDaemon::terminateForcingIfNeeded(Force force) {
    if (force == Force::yes || !hasListeners()) _terminate();
}

void IMDaemon::_terminate() {
    grantPort_.denyIncomingGrantRequests();
    NotificationCenter::current()->post(IMDaemonWillShutdownNotification);
    Program::current().exit(0);
}

void IMDaemon::_importFinished() {
    warning_log.warning("Notified that a message import completed, exiting!");
    Program::current().exit(0);
}

void IMDaemon::systemDidFinishMigration() { messaging_log.info("System finished migration"); }

void IMDaemon::systemRestoreStateDidChange() { nimbase_log.info("System Restore State Did Change"); }

Broadcaster IMDaemon::broadcasterWithMessageContext(Context context) { return {broadcasting_.allListeners(), context}; }

Broadcaster IMDaemon::broadcasterWithID(const std::string& listenerID, const std::string& service, Context context) {
    return {broadcasting_.listenersWithID(listenerID, service), context};
}

Broadcaster IMDaemon::broadcasterForListenersWithCapabilities(Capabilities mask, Context context) {
    return {broadcasting_.listenersWithCapabilities(mask), context};
}

Broadcaster IMDaemon::broadcasterForListenersWithCapabilities(Capabilities mask, const std::string& service,
                                                              Context context) {
    return {broadcasting_.listenersWithCapabilities(mask, service), context};
}

Broadcaster IMDaemon::broadcasterForChatDatabaseListenersWithMessageContext(Context context) {
    return {broadcasting_.chatDatabaseListeners(), context};
}

void IMDaemon::emptyBroadcasterInvocationQueue(Deliver deliver, Capabilities mask, Context) {
    broadcasting_.emptyBroadcasterInvocationQueue(deliver, mask);
}

bool IMDaemon::shouldQueueBroadcasterInvocationsForCapability(Capabilities mask) const {
    return broadcasting_.shouldQueueBroadcasterInvocationsForCapability(mask);
}

void IMDaemon::launchListenerForCapability(Capabilities mask) { launchAppForCapability(hub, mask); }

void IMDaemon::_setValueOfPersistentProperty(const Value& value, const std::string& name) {
    properties_._setValueOfPersistentProperty(value, name);
}

CallCapabilities IMDaemon::vcCapabilitiesForListenerID(const std::string& listenerID) const {
    return conferencing_.vcCapabilitiesForListenerID(listenerID);
}
