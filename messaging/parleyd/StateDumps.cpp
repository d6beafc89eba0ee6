#include "messaging/parleyd/StateDumps.h"

#include <algorithm>

#include "messaging/parleyd/ListenerRegistry.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/values/Text.h"

namespace {

constexpr Log dump_log{"dump"};

void dumpRuler(std::size_t width = 70) { dump_log.notice(std::string(width, '=')); }

void dumpHeading(const std::string& title) {
    const std::string front = "===== " + title + " ";
    dump_log.notice(front + std::string(70 - front.size(), '='));
}

void dumpService(Chatterhub& hub, const IMDService& service) {
    const auto line = [](const char* label, const auto& value) {
        dump_log.notice("%{public}28s: %{public}@", label, value);
    };
    const auto flag = [&](const char* label, const char* property) { line(label, flagText(service.has(property))); };
    const auto active = hub.accounts.activeAccountsForService(service.internalName);
    const auto isConnected = [](const IMDAccount* account) {
        return account->session() && account->session()->loginStatus() == LoginStatus::loggedIn;
    };
    dump_log.notice(" Service: %{public}@", service);
    line("Internal Name", service.internalName);
    line("Bundle", service.bundle);
    line("Session Class", service.sessionClass);
    line("Defaults", service.defaults);
    line("Default Account Settings", service.defaultAccountSettings);
    line("Properties", service.properties);
    line("Protocol Version", service.protocolVersion());
    flag("Activate New Accounts", "ActivateNewAccounts");
    flag("Uses Null Host", "UsesNullHost");
    flag("Ignores Network", "IgnoresNetwork");
    flag("Ignore Login Status", "IgnoreLoginStatus");
    flag("Always Logged In", "AlwaysLoggedIn");
    flag("Needs Login", "NeedsLogin");
    flag("Needs Password", "NeedsPassword");
    line("Accounts Active", flagText(!active.empty()));
    line("Accounts Connected", flagText(std::ranges::any_of(active, isConnected)));
    flag("Requires Host", "RequiresHost");
    flag("Requires Single Account", "RequiresSingleAccount");
    flag("Supports Registration", "SupportsRegistration");
    flag("Supports Presence", "SupportsPresence");
    flag("Supports DB", "SupportsDatabase");
    dump_log.notice("");
}

void dumpAccount(const IMDAccount& account) {
    const auto line = [](const char* label, const auto& value) { dump_log.notice("%{public}25s: %@", label, value); };
    const auto flag = [](const char* label, bool value) {
        dump_log.notice("%{public}25s: %{public}@", label, flagText(value));
    };
    dump_log.notice(" Account: %@", account);
    line("Account ID", account.accountID);
    line("Login ID", account.loginID());
    dump_log.notice("%{public}25s: %{public}@", "Service", account.service);
    dump_log.notice("%{public}28s: %{public}@", "Internal Name", account.service.internalName);
    line("Session", account.session() ? account.session()->description() : "(null)");
    flag("Is Active", account.isActive());
    flag("Is Disabled", account.isDisabled());
    flag("Is Managed", account.isManaged());
    flag("Disabled Automatically", account.wasDisabledAutomatically());
    dump_log.notice("");
}

void dumpListener(const Listener& listener) {
    dumpRuler();
    dump_log.notice("Listener ID: %{public}@", listener.ID);
    dump_log.notice("  Bundle ID: %{public}@", listener.bundleID);
    dump_log.notice("  Remote Object: %{public}@", listener.remoteObject);
    dump_log.notice("  Local Object: %p", listener.localObject.get());
    dump_log.notice("");
    dump_log.notice("Capabilities:");
    dump_log.notice("   %{public}@", IMStringFromCHBListenerCapabilities(listener.capabilities));
    if (listener.holds(callListenerCapabilities)) {
        dump_log.notice("VC Capabilities:");
        dump_log.notice("   %{public}@", IMStringFromCallCapabilities(listener.vcCapabilities));
    }
    dump_log.notice("");
    dump_log.notice("Properties: %{public}@", join({listener.properties.begin(), listener.properties.end()}, ", "));
    dumpRuler(35);
}

}  // namespace

void logInfo(Chatterhub& hub) {
    dumpRuler();
    dumpHeading("Service Information");
    for (const IMDService& service : hub.services.services()) dumpService(hub, service);
    dumpRuler();
    dump_log.notice("");
    dumpRuler();
    dumpHeading("Account Information");
    for (const IMDAccount* account : hub.accounts.accounts()) dumpAccount(*account);
    dumpRuler();
    dump_log.notice("");
    dumpHeading("Chat Information");
    for (const IMDChat& chat : hub.chats.chats()) {
        dump_log.notice(" Chat: %@", chat);
        dump_log.notice("");
    }
    dumpRuler();
}

void logState(const ListenerRegistry& listeners) {
    dumpRuler();
    dumpHeading("Listener Information");
    for (const Listener& listener : listeners) dumpListener(listener);
    dumpRuler();
}
