#pragma once

#include <set>

#include "messaging/parleyd/Request.h"
#include "platform/queues/Backoff.h"
#include "platform/queues/Lifetime.h"

class ListenerRegistry;

// The two tables that listeners can set and observe. A volatile property lives while a listener that has set it does;
// a persistent one lies in the daemon's preferences. Lives on the main queue; owned by the daemon.
class DaemonProperties {
public:
    using CallSettingChanged = std::function<void(const IMMessageContext&)>;

    DaemonProperties(IMDaemonProtocol& daemon, ListenerRegistry& listeners, CallSettingChanged callSettingChanged);

    Result<void> load();  // once
    void setValueOfProperty(Request& request, const Value& value, const std::string& name);
    void setValueOfPersistentProperty(Request& request, const Value& value, const std::string& name);

    const Dictionary& properties() const { return properties_; }
    const Dictionary& persistentProperties() const { return persistentProperties_; }

    // Null clears a property.
    void _setValueOfPersistentProperty(const Value& value, const std::string& name, const std::string& listenerID = {},
                                       const IMMessageContext& context = {});
    void pruneProperties();

private:
    void _setValueOfProperty(const Value& value, const std::string& name);
    void store();

    IMDaemonProtocol& daemon_;
    ListenerRegistry& listeners_;
    const CallSettingChanged callSettingChanged_;
    Dictionary properties_, persistentProperties_;
    std::set<std::string> unstored_;  // of the persistent ones
    Backoff storing_;
    const Subscription atExit_;
};

inline constexpr std::string_view persistentPropertyPrefix = "Setting.";  // of its key among the preferences

std::int64_t integerValueOf(const Value& property);  // of a number, a boolean or a text that spells one; else 0
