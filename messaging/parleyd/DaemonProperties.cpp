#include "messaging/parleyd/DaemonProperties.h"

#include <algorithm>

#include "messaging/parleyd/ListenerRegistry.h"
#include "platform/chatterbase/IMSystemMonitor.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"
#include "platform/values/Binary.h"
#include "platform/values/PropertyList.h"
#include "platform/values/Text.h"

namespace {

constexpr Log properties_log{"Properties"};

constexpr std::string_view callSettings[] = {
    kCHBDaemonPropertyBlockMicAvailability, kCHBDaemonPropertyBlockCameraAvailability,
    kCHBDaemonPropertyBlockQRVAvailability, kCHBDaemonPropertySoftwareCameraEnabled,
    kCHBDaemonPropertySoftwareMicrophoneEnabled};

// Both tables lie in every set-up reply, and no client could start if that outgrew a frame.
constexpr std::size_t propertyTableMemoryMax = 1 << 20;

bool tableTakes(Dictionary table, const std::string& name, const Value& value) {
    if (value.isNull()) return true;
    table[name] = value;
    const bool takes = plist::canHold(value) && binary::extentOf(table).memory() <= propertyTableMemoryMax;
    if (!takes) warning_log.warning("Not setting property %@: it is no property list, or too large", name);
    return takes;
}

// A whole number comes back from the preferences signed, however it was sent.
bool isSameProperty(const Value& a, const Value& b) {
    return a == b ||
           (plist::canHold(a) && plist::canHold(b) && plist::write(a).valueOr({}) == plist::write(b).valueOr({}));
}

// Answers the value before.
Value exchangeProperty(Dictionary& table, const std::string& name, const Value& value) {
    const Value old = std::exchange(table[name], value);
    if (value.isNull()) table.erase(name);
    return old;
}

}  // namespace

std::int64_t integerValueOf(const Value& property) {
    if (const auto* text = property.as<std::string>()) return parseNumber<std::int64_t>(*text).value_or(0);
    return property.to<std::int64_t>().value_or(0);
}

DaemonProperties::DaemonProperties(IMDaemonProtocol& daemon, ListenerRegistry& listeners,
                                   CallSettingChanged callSettingChanged)
    : daemon_(daemon),
      listeners_(listeners),
      callSettingChanged_(std::move(callSettingChanged)),
      storing_(Program::current().mainQueue, [this] { store(); }),
      atExit_(Program::current().atExit(Program::current().mainQueue, [this] { store(); })) {}

Result<void> DaemonProperties::load() {
    const Defaults defaults(messagingDaemonIdentifier);
    if (const auto stored = defaults.stored.loadKept(); !stored && !isDamage(stored.error())) return stored.error();
    for (const auto& [key, value] : defaults.all())
        if (key.starts_with(persistentPropertyPrefix))
            persistentProperties_[key.substr(persistentPropertyPrefix.size())] = value;
    return {};
}

// A setting holds at once, since it may protect the user, also on a full disk.
void DaemonProperties::store() {
    if (unstored_.empty()) return;
    const Result<void> stored = Defaults(messagingDaemonIdentifier).stored.update([this](Dictionary& preferences) {
        for (const std::string& name : unstored_) {
            const std::string key = std::string(persistentPropertyPrefix) + name;
            const Value& value = persistentProperties_.at(name);
            value.isNull() ? void(preferences.erase(key)) : void(preferences[key] = value);
        }
    });
    if (!stored) {
        warning_log.warning("Properties are not stored yet: %{public}@", stored.error());
        return storing_.failed();
    }
    storing_.succeeded();
    unstored_.clear();
}

void DaemonProperties::setValueOfProperty(Request& request, const Value& value, const std::string& name) {
    if (!tableTakes(properties_, name, value)) return;
    _setValueOfProperty(value, name);
    if (!value.isNull())
        listeners_.listenerForContext(request.context)->properties.insert(name);
    else
        for (Listener& listener : listeners_) listener.properties.erase(name);
}

void DaemonProperties::_setValueOfProperty(const Value& value, const std::string& name) {
    if (isSameProperty(value, properties_.at(name))) return;
    const Value old = exchangeProperty(properties_, name, value);
    properties_log.debug("Daemon property (%{public}@) changed from %@ to %@", name, old, value);
    if (name == kCHBDaemonPropertyDisableIdleTimer) {
        const bool disabled = integerValueOf(value) != 0;
        properties_log.debug("   => Forwarding to system monitor for idle state: %{public}@", flagText(disabled));
        IMSystemMonitor::sharedInstance().overrideAndDisableIdleTimer = disabled;
    }
    daemon_.broadcasterWithMessageContext().send("property:changedTo:from:", name, value, old);
}

void DaemonProperties::pruneProperties() {
    properties_log.debug("Starting prune");
    std::set<std::string> wanted;
    for (const Listener& listener : listeners_) wanted.insert(listener.properties.begin(), listener.properties.end());
    std::vector<std::string> unwanted;
    for (const auto& [name, value] : properties_)
        if (!wanted.contains(name)) unwanted.push_back(name);
    properties_log.debug("All properties: %{public}@", join({wanted.begin(), wanted.end()}, ", "));
    properties_log.debug("Properties to purge: %{public}@", join(unwanted, ", "));
    for (const std::string& name : unwanted) _setValueOfProperty({}, name);
    properties_log.debug("Done prune");
}

void DaemonProperties::setValueOfPersistentProperty(Request& request, const Value& value, const std::string& name) {
    _setValueOfPersistentProperty(value, name, request.listenerID, request.context);
}

void DaemonProperties::_setValueOfPersistentProperty(const Value& value, const std::string& name,
                                                     const std::string& listenerID, const IMMessageContext& context) {
    properties_log.debug("Setting persistent property: %{public}@      to: %@ [%{public}@]", name, value, listenerID);
    if (isSameProperty(value, persistentProperties_.at(name))) return properties_log.debug("Value is the same");
    if (!tableTakes(persistentProperties_, name, value)) return;
    const Value old = exchangeProperty(persistentProperties_, name, value);
    unstored_.insert(name);
    store();
    properties_log.debug("Value changed from %@ to %@", old, value);
    if (std::ranges::count(callSettings, name)) callSettingChanged_(context);
    daemon_.broadcasterWithMessageContext(context).send("persistentProperty:changedTo:from:", name, value, old);
}
