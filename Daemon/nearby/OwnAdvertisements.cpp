#include "Daemon/nearby/OwnAdvertisements.h"

#include "Daemon/nearby/NearbyLog.h"
#include "platform/ether/PeerList.h"
#include "platform/notices/NotificationCenter.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/values/Text.h"
#include "vuvidir/SFDeviceModel.h"
#include "vuvidir/kinhop/SFRemoteHotspot.h"
#include "vuvidir/nearby/AdvertisementFields.h"
#include "vuvidir/nearby/SFDevice.h"

namespace {

constexpr std::uint32_t flagsThatAdvertise =
    unlockAdvertiseEnabled | unlockAdvertiseWatch | unlockAdvertiseWatchLocked | unlockAdvertiseAlways;
constexpr Duration aggressiveInterval = 100ms, backgroundInterval = 300ms, actionInterval = 300ms;
constexpr std::uint32_t levelIdle = 3, levelScreen = 7;

// As much of the text as its field takes.
std::string fitted(std::string_view key, std::string_view text) {
    std::u32string letters = toCodePoints(withoutControlCharacters(text));
    while (toUtf8(letters).size() > adField::find(key)->sizeMax) letters.pop_back();
    return toUtf8(letters);
}

// What does not fit its field is left out.
Dictionary ownDescription() {
    const ether::DeviceInfo info = ether::DeviceInfo::of(Device::current());
    std::string address = Facts().get(facts::bluetoothAddress);
    std::erase(address, ':');
    const std::pair<std::string_view, std::string> texts[] = {
        {adField::name, fitted(adField::name, info.name)},
        {adField::model, info.modelCode},
        {adField::classCode, std::to_string(SFDeviceClassCodeGet())},
        {adField::modelCode, std::to_string(SFDeviceModelCodeGet())},
        {adField::osVersion, split(info.systemVersion, '.').front()},
        {adField::address, address},
    };
    Dictionary fields;
    for (const auto& [key, text] : texts)
        if (const Result<Value> value = adField::parse(key, text)) fields[key] = *value;
    return fields;
}

}  // namespace

std::uint32_t currentActivityLevel() {
    const Facts known;
    const std::uint8_t level = known.value(facts::activityLevel).to<std::uint8_t>().value_or(0);
    return level != 0 ? level : known.get(facts::screenOn) ? levelScreen : levelIdle;
}

Result<void> OwnAdvertisements::OnAir::start(Dictionary newFields, Duration newInterval) {
    if (advertiser.started() && fields == newFields && interval == newInterval) return {};
    TRY(advertiser.start(TRY(adField::encode(newFields)), newInterval));
    fields = std::move(newFields);
    interval = newInterval;
    return {};
}

std::string OwnAdvertisements::OnAir::state(std::string_view title) const {
    if (!advertiser.started()) return {};
    return formatText("Advertising %s every %.1f s: %s\n", title, toSeconds(interval), adField::show(fields));
}

OwnAdvertisements::OwnAdvertisements(std::shared_ptr<Queue> queue)
    : queue_(std::move(queue)),
      nearbyInfo_(queue_, bluetooth::Kind::nearbyInfo),
      factChanges_(Facts().observeAny(queue_, [this] { updateNearbyInfo(); })) {
    updateNearbyInfo();
}

void OwnAdvertisements::setUnlockFlags(std::uint32_t flags, std::uint32_t mask) {
    unlockFlags_ = (unlockFlags_ & ~mask) | (flags & mask);
    updateNearbyInfo();
}

void OwnAdvertisements::setAutoUnlockActive(bool active) {
    gLogCategory_SDNearbyAgent.info("AutoUnlocking: %s -> %s", std::exchange(autoUnlockActive_, active), active);
    updateNearbyInfo();
}

void OwnAdvertisements::updateNearbyInfo() {
    // A watch that is heard without its unlock fields is given up, so it is never heard for another reason.
    const Facts known;
    const bool inUse = !known.get(facts::accountName).empty() && known.get(facts::screenOn) &&
                       SFDeviceClassCodeGet() != SFDeviceClassWatch;
    if (autoUnlockActive_ || !(inUse || unlockFlags_ & flagsThatAdvertise)) return nearbyInfo_.advertiser.stop();

    Dictionary fields{{std::string(adField::activity), currentActivityLevel()}};
    for (const auto& [flag, key] : {std::pair{unlockAdvertiseEnabled, adField::unlockEnabled},
                                    {unlockAdvertiseWatch, adField::unlockWatch},
                                    {unlockAdvertiseWatchLocked, adField::watchLocked}})
        if (unlockFlags_ & flag) fields[key] = true;
    const Duration interval = unlockFlags_ & unlockAdvertiseAggressive   ? aggressiveInterval
                              : unlockFlags_ & unlockAdvertiseBackground ? backgroundInterval
                                                                         : bluetooth::intervalMax;
    if (const Result<void> started = nearbyInfo_.start(std::move(fields), interval); !started)
        gLogCategory_SDNearbyAgent.error("### Advertising nearby info failed: %@", started.error());
}

Result<Subscription> OwnAdvertisements::advertiseAction(const Dictionary& fields) {
    queue_->assertCurrent();
    Dictionary all = ownDescription();
    all.merge(fields);
    all[adField::several] = true;
    TRY(adField::encode(all));

    const std::uint64_t number = ++lastAction_;
    actions_.try_emplace(number, queue_, bluetooth::Kind::action).first->second.fields = std::move(all);
    updateActions();
    return Subscription(lifetime_.guard([this, number] {
        actions_.erase(number);
        updateActions();
    }));
}

void OwnAdvertisements::updateActions() {
    bool asksForPassword = false;
    for (auto& [number, action] : actions_) {
        Dictionary fields = action.fields;
        asksForPassword |= fields.get(adField::actionType, std::int64_t{0}) == SFDeviceActionWiFiPassword;
        fields.erase(adField::several);
        if (actions_.size() > 1) fields[adField::several] = true;
        *action.start(std::move(fields), actionInterval);  // they fit: that was tried with the mark
    }
    if (std::exchange(asksForPassword_, asksForPassword) != asksForPassword)
        NotificationCenter::current()->post(asksForPassword ? SFWiFiPasswordSharingAdvertisingBegan
                                                            : SFWiFiPasswordSharingAdvertisingEnded);
}

std::string OwnAdvertisements::state() const {
    std::string text = formatText("Unlock flags: 0x%02x, auto-unlock active: %s\n", unlockFlags_, autoUnlockActive_);
    text += nearbyInfo_.state("nearby info");
    for (const auto& [number, action] : actions_) text += action.state("an action");
    return text;
}
