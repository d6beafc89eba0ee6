#pragma once

#include <atomic>

#include "Daemon/status/ContactLookup.h"

// Who may find this device for beaming: the stored mode, narrowed by radios, account and management. For any queue.
class DiscoverableMode {
public:
    DiscoverableMode(StatusContext& context, ContactLookup& contacts) : context_(context), contacts_(contacts) {}

    void watchBeaming();
    void updateDiscoverableMode();
    std::string_view discoverableMode() const;
    Subscription holdDiscoverableMode(std::string_view mode);

private:
    std::string_view effectiveDiscoverableMode() const;

    StatusContext& context_;
    ContactLookup& contacts_;
    std::atomic<int> everyoneHolds_ = 0, contactsOnlyHolds_ = 0;

    mutable std::mutex mutex_;
    std::optional<std::string_view> discoverableMode_;
    std::uint64_t modeUpdatesBegun_ = 0, modeUpdateStored_ = 0;
};
