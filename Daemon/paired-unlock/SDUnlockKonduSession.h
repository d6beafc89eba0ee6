#pragma once

#include <mutex>

#include "Daemon/paired-unlock/AutoUnlockProvider.h"
#include "platform/queues/Time.h"
#include "platform/values/Result.h"

class SDUnlockSessionManager;

// The unlock manager that a client of the companion endpoint is handed, and the only gate before both ways of
// unlocking. It finishes when a request is done, and then still serves further ones. Requests come on the main queue;
// answers and observer calls on any.
class SDUnlockKonduSession final : public SFUnlockProtocol,
                                   public SDAutoUnlockSessionManagerObserver,
                                   public std::enable_shared_from_this<SDUnlockKonduSession> {
public:
    using ManagerSource = std::shared_ptr<SDUnlockSessionManager> (*)();

    // `ownManager` answers the end of paired unlock that this device is.
    SDUnlockKonduSession(ManagerSource ownManager, Task unlockSessionDidFinish);
    void invalidate();  // the client has gone

    void repairCloudPairing() override;
    void eligibleAutoUnlockDevicesWithCompletionHandler(DevicesReply reply) override;
    void enableAutoUnlockWithDevice(SFAutoUnlockDevice device, SecureBytes passcode, Client clientProxy) override;
    void cancelEnablingAutoUnlockForDevice(SFAutoUnlockDevice device) override;
    void disableAutoUnlockForDevice(SFAutoUnlockDevice device, FlagReply reply) override;
    void attemptAutoUnlockWithClientProxy(Client clientProxy) override;
    void cancelAutoUnlock() override;
    void autoUnlockStateWithCompletionHandler(AutoUnlockStateReply reply) override;
    void authPromptInfoWithCompletionHandler(PromptInfoReply reply) override;

    void enableUnlockWithDevice(std::string device, bool fromKey, SecureBytes passcode, FlagReply reply) override;
    void disableUnlockWithDevice(std::string device, FlagReply reply) override;
    void unlockEnabledWithDevice(std::string device, FlagReply reply) override;
    void establishStashBagWithCompletionHandler(FlagReply reply) override;
    void unlockStateForDevice(std::string device, StateReply reply) override;

    void didReceiveKeyDeviceLocked(const SFAutoUnlockDevice& device) override;
    void didEnableWithDevice(const SFAutoUnlockDevice& device) override;
    void didFailToEnableDevice(const SFAutoUnlockDevice& device, const Error& error) override;
    void didBeginAttemptWithDevice(const SFAutoUnlockDevice& device) override;
    void didCompleteUnlockWithDevice(const SFAutoUnlockDevice& device) override;
    void didFailUnlockWithResults(const Dictionary&, const Error& error, bool) override;

private:
    // The gate. It asks the connection of the running call, so it comes before any hop.
    Error checkEntitlement(std::string_view errorDomain);
    Result<std::shared_ptr<AutoUnlockProvider>> autoUnlockIfEntitled(std::string_view errorDomain);
    const std::string& bundleID();

    // The same answer, after which the session finishes. An empty reply stays empty.
    template <class... Results>
    kondu::Reply<Results...> finishing(kondu::Reply<Results...> reply);
    void stopObservingAndFinish();

    Client clientProxy() const;
    bool isEnabling(const SFAutoUnlockDevice& device) const;

    const ManagerSource ownManager_;
    const Task notifyDelegate_;
    std::string bundleID_;

    mutable std::mutex mutex_;
    Client clientProxy_;
    std::optional<std::string> enableDeviceID_;
};
