#pragma once

#include "platform/log/Log.h"
#include "platform/queues/Time.h"
#include "platform/values/Value.h"

// The records "Start" and "Done" of one card, each written at most once, with a line in the card's log. On the main
// queue.
class UsageRecords {
public:
    static constexpr std::int32_t actionStarted = 9;  // any other action is a dismiss reason

    // What each record says.
    struct Written {
        std::string sid;
        std::int32_t rssi = 0;
        std::uint64_t ms = 0;
    };

    // The records go to the dashboard or, with a name for these, as metrics events whose names begin with it.
    UsageRecords(const Log& log, std::string card, std::string metricsEvents = {})
        : log_(log), card_(std::move(card)), metricsEvents_(std::move(metricsEvents)) {}

    void viewDidAppear(const Dictionary& userInfo);  // the times count from here
    // Nothing: that record has been written before. A card that asks for a code tells how many were wrong.
    std::optional<Written> logUsageStart(std::int32_t action, std::optional<std::uint32_t> badPIN = {});
    std::optional<Written> logUsageDone(std::int64_t status, std::optional<std::uint32_t> badPIN = {},
                                        Dictionary more = {});

private:
    Written write(const char* operation, Dictionary record) const;

    const Log log_;
    const std::string card_, metricsEvents_;
    Written common_;
    std::optional<Instant> viewAppearedTicks_;
    bool loggedUsageStart_ = false, loggedUsageDone_ = false;
};
