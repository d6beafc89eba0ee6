#pragma once

#include <map>

#include "Daemon/auto-unlock-keys/SDAutoUnlockMessages.h"
#include "vuvidir/Logs.h"

// What a watch has prepared so that its phone can answer a computer at once. Each piece serves one relay. On the
// session manager's queue.
struct WatchCaches {
    std::map<std::string, SDAutoUnlockKeyDataCache> cachedKeyExchangeRequests;  // by computer
    std::optional<SDAutoUnlockZPLKInfoCache> companionZPLKInfoCache;

    std::optional<SDAutoUnlockKeyDataCache> cachedKeyDataForDeviceID(const std::string& deviceID) const {
        const auto found = cachedKeyExchangeRequests.find(deviceID);
        return found == cachedKeyExchangeRequests.end() ? std::nullopt : std::optional(found->second);
    }
    void clearCachedKeyDataForDeviceID(const std::string& deviceID) {
        auto_unlock_log.notice("Clearing cached key data for device %@", deviceID);
        cachedKeyExchangeRequests.erase(deviceID);
    }
    void clearCompanionZPLKCache() {
        auto_unlock_log.notice("Cleared companion ZPLK info cache");
        companionZPLKInfoCache.reset();
    }
};
