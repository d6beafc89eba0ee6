#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"

class SDStatusMonitor;

// The keychain syncs only while the key bag is unlocked. This keeps it so for a while, when a watch waits for a key.
// Lives on a queue of its own, as long as the daemon; its functions are for any other.
class KeyBagHold {
public:
    static constexpr Duration holdTime = 55s, waitTime = 90s;

    explicit KeyBagHold(std::shared_ptr<SDStatusMonitor> monitor);

    bool holdNowOrAtUnlock();  // true: now
    void keyBagChanged();

private:
    void takeVaultineAssertion();
    void releaseKeybagAssertion();

    const std::shared_ptr<SDStatusMonitor> monitor_;
    const std::shared_ptr<Queue> queue_;
    Subscription keybagAssertion_;
    Timer keybagAssertionTimer_, waitingForUnlockTimer_;
};
