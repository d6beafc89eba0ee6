#pragma once

#include <map>

#include "platform/bluetooth/Advertiser.h"
#include "platform/queues/Lifetime.h"
#include "platform/values/Value.h"

// The bits of SDNearbyAgent::unlockUpdateAdvertising.
enum UnlockAdvertising : std::uint32_t {
    unlockAdvertiseEnabled = 0x01,
    unlockAdvertiseWatch = 0x02,
    unlockAdvertiseAggressive = 0x04,
    unlockAdvertiseWatchLocked = 0x08,
    unlockAdvertiseAlways = 0x10,
    unlockAdvertiseBackground = 0x20,
};

// How busy the user is with this device: the fact `activity-level`, else what the screen tells.
std::uint32_t currentActivityLevel();

// What this device advertises: its nearby info, and the actions of its services. Lives on the agent's queue.
class OwnAdvertisements {
public:
    explicit OwnAdvertisements(std::shared_ptr<Queue> queue);

    void setUnlockFlags(std::uint32_t flags, std::uint32_t mask);
    void setAutoUnlockActive(bool active);

    // On the air while the answer is held. The fields (AdvertisementFields.h) lie over this device's name, model,
    // class, model code, system version and address. Fails when they do not fit.
    Result<Subscription> advertiseAction(const Dictionary& fields);

    std::string state() const;

private:
    struct OnAir {
        OnAir(std::shared_ptr<Queue> queue, bluetooth::Kind kind) : advertiser(std::move(queue), kind) {}
        Result<void> start(Dictionary newFields, Duration newInterval);
        std::string state(std::string_view title) const;

        bluetooth::Advertiser advertiser;
        Dictionary fields;
        Duration interval{};
    };

    void updateNearbyInfo();
    void updateActions();

    const std::shared_ptr<Queue> queue_;
    std::uint32_t unlockFlags_ = 0;
    bool autoUnlockActive_ = false;
    OnAir nearbyInfo_;
    std::map<std::uint64_t, OnAir> actions_;
    std::uint64_t lastAction_ = 0;
    bool asksForPassword_ = false;  // for that of a Wi-Fi network
    Subscription factChanges_;
    Lifetime lifetime_;
};
