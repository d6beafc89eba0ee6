#pragma once

#include <map>
#include <mutex>

#include "platform/queues/Lifetime.h"
#include "platform/values/Value.h"

// Texts, where no other kind is named.
inline constexpr std::string_view PairedRegistryDevicePropertyPairingID = "pairingID",  // Uuid, the same on both sides
    PairedRegistryDevicePropertyLocalPairingDataStorePath = "localPairingDataStorePath",  // a folder that exists
    PairedRegistryDevicePropertyIsActive = "isActive",                                    // bool
    PairedRegistryDevicePropertyIsPaired = "isPaired",                                    // bool
    PairedRegistryDevicePropertyIsArchived = "isArchived",                                // bool
    PairedRegistryDevicePropertyMigrationConfirmed = "migrationConfirmed",                // bool
    PairedRegistryDevicePropertyBluetoothIdentifier = "bluetoothIdentifier",              // Uuid
    PairedRegistryDevicePropertyDeviceIdentifier = "deviceIdentifier",                    // the peer's `device-id`
    PairedRegistryDevicePropertyName = "name", PairedRegistryDevicePropertyDeviceNameString = "deviceNameString",
                                  PairedRegistryDevicePropertyProductType =
                                      "productType",  // the model code: "Watch30,1"
    PairedRegistryDevicePropertyModelNumber = "modelNumber",
                                  PairedRegistryDevicePropertyEnclosureMaterial = "enclosureMaterial",  // a number
    PairedRegistryDevicePropertySystemVersion = "systemVersion";

// The other side of one pairing. The registry has one such object for each, and keeps it up to date; when the pairing
// is gone it keeps its last properties. For any thread.
class PairedRegistryDevice final : public Object, public std::enable_shared_from_this<PairedRegistryDevice> {
public:
    using PropertyChanged = std::function<void(PairedRegistryDevice&, std::string_view property, const Value& value)>;

    explicit PairedRegistryDevice(Dictionary properties) : properties_(std::move(properties)) {}

    Value valueForProperty(std::string_view property) const;  // null: no such property
    std::string description() const;

    // The block runs on the main queue, for each of these properties that has changed. To end the subscription is to
    // unregisterForPropertyChanges.
    Subscription registerForPropertyChanges(std::vector<std::string_view> properties, PropertyChanged block);

private:
    friend class ZUDudiveDodoziDazazere;

    struct Observer {
        std::vector<std::string> properties;
        PropertyChanged block;
    };

    void update(Dictionary properties);
    void tellObservers();

    mutable std::mutex mutex_;
    Dictionary properties_, told_ = properties_;
    std::map<std::uint64_t, Observer> observers_;
    std::uint64_t lastObserver_ = 0;
};

// major × 65536 + minor × 256 + patch; 0 when the version is not known.
std::uint32_t PairedRegistryWrivosVersionForRemoteDevice(const PairedRegistryDevice& device);
