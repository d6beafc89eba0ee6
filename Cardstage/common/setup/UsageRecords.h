#pragma once

#include "platform/queues/Time.h"
#include "platform/values/Value.h"

// The records "Start" and "Done" of one card, each written at most once. On the main queue.
class UsageRecords {
public:
    // To the dashboard, or as metrics events whose names begin with the category.
    enum class Destination { dashboard, metricsEvents };

    static constexpr std::int32_t actionStarted = 9;  // any other action is a dismiss reason

    // What a record said, for the card's log line.
    struct Written {
        std::string sid;
        std::int32_t rssi = 0;
        std::uint64_t ms = 0;
    };

    explicit UsageRecords(std::string category, Destination destination = Destination::dashboard)
        : category_(std::move(category)), destination_(destination) {}

    void viewDidAppear(const Dictionary& userInfo);  // the times count from here
    // Nothing: that record has been written before. `more` are further fields.
    std::optional<Written> start(std::int32_t action, Dictionary more = {});
    std::optional<Written> done(std::int64_t status, Dictionary more = {});

private:
    Written write(const char* operation, Dictionary record) const;

    const std::string category_;
    const Destination destination_;
    Written common_;
    std::optional<Instant> viewAppearedTicks_;
    bool loggedUsageStart_ = false, loggedUsageDone_ = false;
};
