/*
 * Translates between the bytes a phone and its watch exchange and a typed message. Decoding first
 * demands a dictionary with a numeric type, then reads the fields which that type carries, each
 * checked on its own so that one bad value leaves the others usable. Encoding writes whatever is
 * set, without looking at the type.
 */
#include "Daemon/setup-agents/accessories/WatchMessage.h"

#include <cmath>

#include "platform/values/KPACK.h"
#include "vuvidir/Logs.h"

namespace {

// The one list of power keys, used by powerIn() to read and by dictionary() to write, so a field
// added here goes both ways.
constexpr auto powerFields = [](auto& power, auto field) {
    field("pat", power.adapterFamilyCode);
    field("pcl", power.chargeLevel);
    field("pic", power.charging);
    field("pmd", power.adapterSourceID);
    field("pmx", power.maxCapacity);
    field("pss", power.adapterSharedSource);
    field("ptm", power.temperature);
};

std::optional<WatchMessage::Power> powerIn(const Dictionary& message) {
    const std::optional<bool> isSet = message.at("pis").to<bool>();
    // Covers a flag that is absent or of a wrong kind as well as one that is false.
    if (isSet != true) {
        charging_log.notice(isSet ? "Power info not set in update" : "Update missing power info set number");
        return {};
    }
    WatchMessage::Power power;
    bool isSound = true;
    powerFields(power, [&]<class T>(std::string_view key, T& member) {
        const std::optional<T> value = message.at(key).to<T>();
        if (value) member = *value;
        // An absent key keeps the member's default, but a key with a value of the wrong kind
        // rejects the power info as a whole.
        if (!value && message.contains(key)) isSound = false;
    });
    // A charge level is a fraction: 0.5 passes and 1.2 does not. NaN fails both comparisons, so
    // the explicit finite check is needed for the capacity alone.
    if (isSound && power.chargeLevel >= 0 && power.chargeLevel <= 1 && std::isfinite(power.maxCapacity)) return power;
    charging_log.error("Invalid power info in update");
    return {};
}

template <class T>
std::optional<T> stateIn(const Dictionary& message, std::string_view key, const char* what) {
    // A negative state is treated like one of the wrong kind. An absent key is normal and is not
    // logged.
    const std::optional<T> state = message.at(key).to<T>();
    if (state && *state >= 0) return state;
    if (message.contains(key)) charging_log.error("Invalid %{public}s state in update", what);
    return {};
}

std::optional<WatchMessage::DashboardEntry> dashboardEntryIn(const Dictionary& message) {
    // Without an entry the empty dictionary stands in, and the log then reports a missing name.
    const Dictionary entry = message.get("dae", Dictionary());
    const std::string* name = entry.find<std::string>("dan");
    const Dictionary* fields = entry.find<Dictionary>("dad");
    if (name && fields) return {{*name, *fields}};
    charging_log.error(name ? "Dashboard entry missing dict" : "Dashboard entry missing name");
    return {};
}

std::optional<Dictionary> dictionaryIn(ByteView data) {
    if (data.empty())
        charging_log.error("Nil message data");
    else if (const Result<Value> value = KPACKDecodeData(data); !value)
        charging_log.error("Decoding error: %ld", value.error().code);
    else if (const Dictionary* message = value->as<Dictionary>(); !message)
        charging_log.fault("Message not an Dictionary: %@", *value);
    else if (!message->at("met").to<std::int64_t>())
        charging_log.error("Message missing type: %@", *message);
    else
        return *message;
    return {};
}

}  // namespace

WatchMessage::Power WatchMessage::Power::of(const SFPowerSource& source) {
    // Filled by position, so the order must match the declaration in Power. Swapping two of the
    // integers would still compile.
    return {source.adapterFamilyCode, source.adapterSourceID, source.temperature,        source.chargeLevel,
            source.maxCapacity,       source.charging,        source.adapterSharedSource};
}

std::optional<WatchMessage> WatchMessage::decode(ByteView data) {
    const std::optional<Dictionary> fields = dictionaryIn(data);
    if (!fields) return {};
    // A number outside the enumeration is kept as it is and leaves through the default case with
    // its type alone.
    WatchMessage message{.type = Type{fields->get("met", std::int64_t{0})}};
    switch (message.type) {
        case Type::allValues:
            charging_log.notice("Updating all values: %@", *fields);
            message.requestsInfo = fields->get("rin", false);
            message.lockState = stateIn<std::int32_t>(*fields, "lst", "lock");
            message.wristState = stateIn<std::int64_t>(*fields, "wst", "wrist");
            if (const Date* date = fields->find<Date>("pad"); date && std::isfinite(date->since1970))
                message.animationDate = *date;
            // Both types that break out of the switch go on to the power info; the others return
            // before it.
            break;
        case Type::powerSource: charging_log.notice("Power source update: %@", *fields); break;
        case Type::dashboardEntry:
            charging_log.notice("Dashboard entry: %@", *fields);
            message.dashboardEntry = dashboardEntryIn(*fields);
            return message;
        default: return message;
    }
    message.power = powerIn(*fields);
    // Read apart from the power info, so the ID can be there even when the power info was
    // rejected.
    message.powerUpdateID = fields->at("pai").to<std::int64_t>();
    return message;
}

Dictionary WatchMessage::dictionary() const {
    // Comes first because it creates the dictionary that the other keys are added to.
    Dictionary fields = power ? recordFields::encode(*power, powerFields) : Dictionary();
    fields["met"] = static_cast<std::int64_t>(type);
    // Left out when false, which decode() reads the same way.
    if (requestsInfo) fields["rin"] = true;
    if (lockState) fields["lst"] = *lockState;
    if (wristState) fields["wst"] = *wristState;
    if (animationDate) fields["pad"] = *animationDate;
    // Without this flag powerIn() would ignore the power fields on the other side.
    if (power) fields["pis"] = true;
    if (powerUpdateID) fields["pai"] = *powerUpdateID;
    if (dashboardEntry) fields["dae"] = Dictionary{{"dan", dashboardEntry->name}, {"dad", dashboardEntry->fields}};
    return fields;
}
