#include "messaging/parleyd/AppLaunching.h"

#include <algorithm>

#include "messaging/parleyd/DaemonProperties.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatterbase/IMSystemMonitor.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/launch/NotifyName.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/power/PowerAssertions.h"
#include "platform/settings/DeviceFacts.h"

namespace {

constexpr Log launch_log{"DaemonQueue"};
constexpr Duration launchAssertionLimit = 10s;

// Without the part that they all begin with.
constexpr std::string_view chatMessagePrefix = "account:chat:style:chatProperties:";
constexpr std::string_view notWorthKeeping[] = {
    "groupID:chatPersonCentricID:messageSent:", "messageUpdated:", "messagesUpdated:"};

bool isNewsForTheUser(const Value& message) {
    const auto item = unarchive<IMItem>(message);
    if (!item || item->isTypingIndicator() || item->isFromMe()) return false;
    launch_log.debug("  => Yup! accepting this message");
    return true;
}

bool shouldLaunchForInvitation(Chatterhub& hub, const Value& accountID, const Value& message) {
    launch_log.debug("Found message for incoming message: %@  account: %@", unarchive<IMItem>(message), accountID);
    const IMDAccount* account = hub.accounts.accountForAccountID(accountID.to<std::string>().value_or(""));
    if (account && account->service.supportsDatabase() &&
        integerValueOf(hub.daemon.valueOfPersistentProperty(kCHBDaemonPropertyOfflineAtQuit)) > 0) {
        launch_log.debug("  => Nope, we have offline at quit set");
        return false;
    }
    return message.isNull() || isNewsForTheUser(message);
}

Subscription holdLaunchAssertion(const char* name) {
    const auto assertions = PowerAssertions::current();
    const PowerAssertionID assertion = assertions->create({{"AssertName", name}}, launchAssertionLimit);
    return Subscription([assertions, assertion] { assertions->release(assertion); });
}

void launchTextApp(const IMDaemonProtocol& daemon) {
    const char* app = kCHBTextAppBundleIdentifier;
    if (IMSystemMonitor::sharedInstance().isUnderFirstDataProtectionLock())
        return messaging_log.info("We are under first lock, not launching app for identifier: %{public}@", app);
    if (daemon.hasMessagesListener()) return messaging_log.info("Already have listener for: %{public}@", app);
    if (Facts().get(facts::modelCode) == "R622")
        return messaging_log.info("Not launching Textery in background on R622");

    const Subscription awake = holdLaunchAssertion("DaemonMessagesLaunchAssertion");
    messaging_log.info("Attempt to launch bundle identifier: %{public}@", app);
    PLSLaunchApplicationWithIdentifier(app, LaunchInto::background, [app](const Error& error) {
        if (error)
            warning_log.warning("Unable to launch using PLSLaunchApplicationWithIdentifier: %{public}@   (error: %d)",
                                app, error.code);
    });
}

struct CallApp {
    Capabilities role;
    const char *bundleIdentifier, *assertion, *launchName;
};
constexpr CallApp callApps[] = {
    {kCHBListenerCapVelmarVC, kCHBVCAppBundleIdentifier, "DaemonVisaviLaunchAssertion",
     "kCHBVCAppBundleIdentifierLaunchNotification"},
    {kCHBListenerCapVelmarAC, kCHBACAppBundleIdentifier, "DaemonCallingLaunchAssertion",
     "kCHBACAppBundleIdentifierLaunchNotification"},
};

void launchCallApp(const IMDaemonProtocol& daemon, const CallApp& app) {
    if (daemon.haveAnyListenersWithCap(app.role))
        return messaging_log.info("Already have listener for: %{public}@", app.bundleIdentifier);
    const Subscription awake = holdLaunchAssertion(app.assertion);
    messaging_log.info("Attempt to launch bundle identifier: %{public}@", app.bundleIdentifier);
    messaging_log.info("Posting tidingsd notification %{public}@ to launch %{public}@", app.launchName,
                       app.bundleIdentifier);
    NotifyName(app.launchName).post();
}

}  // namespace

LaunchDecision shouldLaunchTextAppForInvocation(Chatterhub& hub, const kondu::Call& invocation) {
    const std::string_view name = invocation.method;
    const Array& arguments = invocation.arguments;
    launch_log.debug("Should Launch Text App For Selector: %{public}@", name);
    if (hub.daemon.hasMessagesListener()) return {};
    if (IMSystemMonitor::sharedInstance().isUnderFirstDataProtectionLock()) {
        launch_log.debug("We are under first lock, shouldn't launch app for identifier: %{public}@",
                         kCHBTextAppBundleIdentifier);
        return {.dump = true};
    }

    if (name == "standaloneFileTransferRegistered:") {
        launch_log.debug("Incoming file transfer invocation");
        return {.launch = true};
    }
    const std::string_view rest = name.starts_with(chatMessagePrefix) ? name.substr(chatMessagePrefix.size()) : "";
    if (rest == "invitationReceived:")
        return {.launch = shouldLaunchForInvitation(hub, arguments.front(), arguments.back())};
    if (rest == "groupID:chatPersonCentricID:messageReceived:") {
        launch_log.debug("Found message for incoming message: %@", unarchive<IMItem>(arguments.back()));
        return {.launch = isNewsForTheUser(arguments.back()), .dump = true};
    }
    if (rest == "groupID:chatPersonCentricID:messagesReceived:") {
        const Array messages = arguments.back().to<Array>().value_or(Array());
        launch_log.debug("Found message for incoming messages: %@", messages.size());
        return {.launch = std::ranges::any_of(messages, isNewsForTheUser), .dump = true};
    }
    if (std::ranges::count(notWorthKeeping, rest)) return {.dump = true};
    launch_log.debug("  => Nope, don't need to for invocation: %{public}@", name);
    return {};
}

bool shouldLaunchVCAppForInvocation(const kondu::Call& invocation) {
    launch_log.debug("Should Launch VC App For Selector: %{public}@", invocation.method);
    return invocation.method == "account:conference:receivedInvitationFrom:properties:";
}

void launchAppForCapability(Chatterhub& hub, Capabilities mask) {
    if (mask & kCHBListenerCapChats) return launchTextApp(hub.daemon);
    if (mask & kCHBListenerCapVelmarLegacyVC) return;
    for (const CallApp& app : callApps)
        if (mask & app.role) return launchCallApp(hub.daemon, app);
}
