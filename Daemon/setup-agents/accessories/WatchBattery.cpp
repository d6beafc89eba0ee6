/*
 * Publishes the active watch's battery as a power source and keeps its name current. update()
 * drops the second copy of a message, replaces the source and starts watching the name once;
 * rename() then publishes the same source under a new name. source_ is the shared state: it is set
 * while something is published, and withdraw() ends it together with the name subscription and any
 * rename still waiting.
 */
#include "Daemon/setup-agents/accessories/WatchBattery.h"

#include "Daemon/nearby/power/SDPowerSourceManager.h"
#include "Daemon/status/Preferences.h"
#include "platform/log/TracePoint.h"
#include "platform/pairing/ZUDudiveDodoziDazazere.h"
#include "vuvidir/HeadphoneProducts.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::size_t rememberedUpdatesMax = 20;
constexpr std::uint32_t watchPowerTraceCode = 0x01B8;

// A watch without a name gets an empty one, and one without a Bluetooth identifier gets the text
// of a default Uuid.
SFPowerSource powerSourceOf(const PairedRegistryDevice& watch, const WatchMessage::Power& power) {
    return {
        .type = std::string(kSFPowerSourceTypeAccessory),
        .transportType = std::string(kSFPowerSourceTransportBluetooth),
        .name = watch.valueForProperty(PairedRegistryDevicePropertyName).to<std::string>().value_or(""),
        .accessoryCategory = "Watch",
        .accessoryID =
            watch.valueForProperty(PairedRegistryDevicePropertyBluetoothIdentifier).to<Uuid>().value_or(Uuid()).text(),
        .vendorID = headphones::vendorID,
        .charging = power.charging,
        .chargeLevel = power.chargeLevel,
        .maxCapacity = power.maxCapacity,
        .lowWarnLevel = 10,
        .state = std::string(power.charging ? kSFPowerSourceStateAC : kSFPowerSourceStateBattery),
        .temperature = power.temperature,
        .adapterFamilyCode = power.adapterFamilyCode,
        .adapterSourceID = power.adapterSourceID,
        .adapterSharedSource = power.adapterSharedSource};
}

}  // namespace

void WatchBattery::update(const WatchMessage::Power& power, std::optional<std::int64_t> updateID) {
    if (!booleanValueForPreference("EnableWatchUI", true))
        return charging_log.notice("Suppressing watch power source %d", power.adapterFamilyCode);
    // An update without an ID cannot be recognised as a copy and is always taken.
    if (updateID && isSecondCopy(*updateID)) return;
    const auto watch = ZUDudiveDodoziDazazere::sharedInstance()->getActivePairedDevice();
    if (!watch) return;

    const SFPowerSource source = powerSourceOf(*watch, power);
    // Must come before the exchange: withdraw() needs the old source to invalidate it, and it
    // drops the old watch's name subscription so that the new watch is observed below.
    if (source_ && !source_->matches(source)) withdraw();  // another watch's
    const std::optional<SFPowerSource> before = std::exchange(source_, source);
    tracePoint(watchPowerTraceCode);
    const int status = SDPowerSourceManager::sharedPowerSourceManager()->publishPowerSource(source);
    charging_log.notice("%{public}@ paired device power source %@\n%@charging changed %s, status %x",
                        before ? "Updated" : "Created", source, source.detailedDescription(),
                        source.charging != (before && before->charging), status);
    // Later updates from the same watch keep the subscription they have.
    if (!nameChanges_) observeName(*watch);
}

// An update may come twice, but not three times.
bool WatchBattery::isSecondCopy(std::int64_t updateID) {
    // The ID is forgotten when its second copy comes. For 7, 8, 7 the last is dropped and 8 alone
    // stays remembered.
    if (std::erase(messageIDs_, updateID) > 0) {
        charging_log.notice("Duping messages, not updating: %lu", updateID);
        return true;
    }
    messageIDs_.push_back(updateID);
    charging_log.notice("Added message ID: %lu count: %ld", updateID, messageIDs_.size());
    // The 21st ID pushes out the oldest, so IDs whose second copy never comes cannot pile up.
    if (messageIDs_.size() > rememberedUpdatesMax) messageIDs_.pop_front();
    return false;
}

void WatchBattery::observeName(PairedRegistryDevice& watch) {
    charging_log.notice("Registered for name change for %@", source_);
    // rename() uses source_ without a check. The guard ties it to lifetime_, which withdraw()
    // resets along with source_.
    const auto renamed = lifetime_.guard([this](const std::string& name) { rename(name); });
    nameChanges_ = watch.registerForPropertyChanges(
        {PairedRegistryDevicePropertyName}, [queue = queue_, renamed](auto&, std::string_view, const Value& value) {
            // Hops to queue_, where source_ may be touched; the handler holds the queue itself and
            // not this.
            if (const auto name = value.to<std::string>())
                queue->async([renamed = renamed, name]() mutable { renamed(*name); });
        });
}

void WatchBattery::rename(const std::string& name) {
    // The exchange stores the new name and gives back the old, so an unchanged name publishes
    // nothing.
    if (std::exchange(source_->name, name) == name) return;
    const int status = SDPowerSourceManager::sharedPowerSourceManager()->publishPowerSource(source_);
    charging_log.notice("Published name update for %@ status %x", source_, status);
}

void WatchBattery::withdraw() {
    if (!source_) return;
    SDPowerSourceManager::sharedPowerSourceManager()->invalidatePowerSource(*source_);
    source_.reset();
    nameChanges_.cancel();
    // Cancelling stops new notices; this also voids a rename that is already waiting on the queue.
    lifetime_.reset();
    charging_log.notice("Unregistered for name changes");
}
