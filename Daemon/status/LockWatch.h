#pragma once

#include <atomic>

#include "Daemon/status/ContactLookup.h"

// Follows the key bag and what the system shows. For any queue.
class LockWatch {
public:
    LockWatch(StatusContext& context, ContactLookup& contacts);

    void watchLock();
    std::int64_t keyBagState() const { return keyBagState_; }
    bool wasUnlockedOnce() const { return wasUnlockedOnce_; }
    std::uint32_t systemUIFlags() const { return systemUIFlags_; }

private:
    void keyBagChanged();
    void displayLayoutChanged();
    std::uint32_t flagsOfDisplayLayout() const;

    StatusContext& context_;
    ContactLookup& contacts_;
    std::atomic<std::int64_t> keyBagState_;
    std::atomic<bool> wasUnlockedOnce_;
    std::atomic<std::uint32_t> systemUIFlags_;
};
