#pragma once

#include "platform/power/SFPowerSource.h"

// What passes between a phone and its watch on their topic: a dictionary with three-letter keys, in KPACK.
struct WatchMessage {
    static constexpr std::string_view topic = "com.velmar.private.ferrix.sharing.paireddevice";

    enum class Type : std::int64_t { allValues = 1, powerSource = 4, dashboardEntry = 5 };

    struct Power {
        std::int64_t adapterFamilyCode = 0, adapterSourceID = 0, temperature = 0;
        double chargeLevel = 0, maxCapacity = 0;
        bool charging = false, adapterSharedSource = false;

        static Power of(const SFPowerSource& source);
        bool operator==(const Power&) const = default;
    };

    struct DashboardEntry {
        std::string name;
        Dictionary fields;
        bool operator==(const DashboardEntry&) const = default;
    };

    Type type = Type::allValues;  // others are carried too
    bool requestsInfo = false;
    std::optional<std::int32_t> lockState;
    std::optional<std::int64_t> wristState;
    std::optional<Date> animationDate;
    std::optional<Power> power;
    std::optional<std::int64_t> powerUpdateID;  // the same in both copies of an update
    std::optional<DashboardEntry> dashboardEntry;

    // What its type does not carry, or is of a wrong kind or out of range, is absent and spoils nothing else. Says in
    // the log what is wrong.
    static std::optional<WatchMessage> decode(ByteView data);
    Dictionary dictionary() const;

    bool operator==(const WatchMessage&) const = default;
};
