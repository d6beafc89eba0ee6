#pragma once

#include "Daemon/auto-unlock/AutoUnlockContext.h"
#include "Daemon/auto-unlock/UnlockFrame.h"
#include "platform/queues/Lifetime.h"

class AutoUnlockAttempts;
class KeySessions;

// Takes all that the nearby agent hears for auto-unlock, from anybody: opens the frames, and hands them and the changes
// of links to their sessions, in the order of their coming. Lives on the session manager's queue.
class UnlockFrames {
public:
    UnlockFrames(AutoUnlockContextRef context, AutoUnlockAttempts& attempts, KeySessions& keySessions);

private:
    void handleBLEDataReceived(const SFBLEDevice& sender, ByteView data);
    void route(const UnlockFrame& frame);
    bool opensKeySession(const UnlockFrame& frame) const;
    void sendDecryptionFailure(const SFBLEDevice& device, std::int64_t code) const;
    void handleProxyTriggerFromBLEDevice(const SFBLEDevice& device) const;

    const AutoUnlockContextRef context_;
    AutoUnlockAttempts& attempts_;
    KeySessions& keySessions_;
    std::vector<Subscription> observers_;
};
