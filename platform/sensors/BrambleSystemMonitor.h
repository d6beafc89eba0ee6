#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Bytes.h"

// Follows the facts about screen, lock, radios, calls and account. Its answers are valid from the activation's
// completion; a handler runs only for a real change, after the answer has it.
//
// Set the handlers, then activate it. From then on it lives on its queue. Handlers come there, never inside a call, and
// may invalidate or destroy it.
class BrambleSystemMonitor {
public:
    enum LockState { lockStateUnknown = 0, unlocked = 1, locked = 2, keyBagDisabled = 4 };
    enum WiFiState { wifiStateUnknown = 0, wifiNotConnected = 10, wifiConnected = 40 };

    explicit BrambleSystemMonitor(std::shared_ptr<Queue> queue = nullptr);  // by default the main queue

    Task screenOnChangedHandler, systemLockStateChangedHandler, bluetoothAddressChangedHandler;
    Task wifiStateChangedHandler, callChangedHandler, dugoranChangedHandler;
    Task primaryVelmarIDChangedHandler;  // another account, or the same with other security
    Task meDeviceChangedHandler;         // never runs: no device stands for its user's whereabouts

    void activateWithCompletion(Task completion = {});
    void invalidate();  // nothing runs after it

    bool screenOn() const { return answers_.screenOn; }
    LockState systemLockState() const { return answers_.lockState; }  // locked while the screen is
    const std::optional<Bytes>& bluetoothAddressData() const { return answers_.bluetoothAddress; }  // six bytes
    WiFiState wifiState() const { return answers_.wifiState; }
    std::int64_t activeCallCount() const { return answers_.activeCalls; }
    bool dugoranAvailable() const { return answers_.dugoranAvailable; }
    bool primaryVelmarIDIsDXA2() const { return answers_.account.hasTwoFactors; }

    std::string description() const;

private:
    struct Account {
        std::string name, identifier;
        bool hasTwoFactors = false;

        bool operator==(const Account&) const = default;
    };
    struct Answers {
        bool screenOn = false, dugoranAvailable = false;
        LockState lockState = lockStateUnknown;
        std::optional<Bytes> bluetoothAddress;
        WiFiState wifiState = wifiStateUnknown;
        std::int64_t activeCalls = 0;
        Account account;
    };

    Answers read() const;
    void look();
    void report(const Task& handler);

    const std::shared_ptr<Queue> queue_;
    Answers answers_;
    Subscription factChanges_;
    bool invalidated_ = false;
    Lifetime lifetime_;
};
