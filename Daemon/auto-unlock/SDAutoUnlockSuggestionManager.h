#pragma once

#include "Daemon/auto-unlock-keys/AutoUnlockInterfaces.h"
#include "Daemon/auto-unlock/SDAutoUnlockNotificationsManager.h"
#include "Daemon/auto-unlock/SuggestionScan.h"

class AutoUnlockAdvertising;

// The device that the user was last offered something for, until its enabling starts or its time is up.
class OfferedDevice {
public:
    OfferedDevice(std::shared_ptr<Queue> queue, std::string_view name);  // the name is for the log

    void set(std::string deviceID, Duration lifetime);
    bool take(const std::string& deviceID);  // whether it was this one; then it is forgotten

private:
    void clear();

    const std::string_view name_;
    std::optional<std::string> deviceID_;
    Timer timer_;
};

// Offers the user to set auto-unlock up, or to do so again, and answers a computer that wants to see this device for
// such an offer (401). Nothing in the daemon starts an offer, and no watch says that it is available. Its queue runs
// as part of the session manager's, which is where its functions are called.
class SDAutoUnlockSuggestionManager final : public SDAutoUnlockTransportClient,
                                            public SDAutoUnlockNotificationsObserver,
                                            public std::enable_shared_from_this<SDAutoUnlockSuggestionManager> {
    const AutoUnlockContextRef context_;
    const std::shared_ptr<Queue> suggestionManagerQueue_;

public:
    static constexpr std::string_view suggestionManagerSessionID = "C42094B4-B936-4673-8034-4EEFD437BEB0";

    SDAutoUnlockSuggestionManager(AutoUnlockContextRef context, AutoUnlockAdvertising& advertising);
    void start();

    // Suggesting
    static bool suggestionsEnabled();
    static bool ignoreBackOff();
    bool shouldSendRequestsForDeviceID(const std::string& deviceID) const;
    void sendStartAdvertisingToDeviceID(const std::string& deviceID) const;
    void startScanningForQDNDeviceIDs(const std::vector<std::string>& deviceIDs);
    void handleTestSuggestion();
    const std::optional<SFAutoUnlockDevice>& suggestedPeer() const { return suggestedPeer_; }

    // Answering
    void updateSuggestionService();  // this device advertises for the next 30 s

    // Setting up again, on internal builds
    void setLastSuccessfulDevice(std::optional<SFAutoUnlockDevice> device) {
        lastSuccessfulDevice_ = std::move(device);
    }
    void screenLockUnlocked();
    void setupRetryNotificationDismissed() override;
    const std::optional<SFAutoUnlockDevice>& setupRetryDevice() const { return setupRetryDevice_; }

    OfferedDevice suggestedDeviceID{suggestionManagerQueue_, "Suggested"};
    OfferedDevice setupRetryDeviceID{suggestionManagerQueue_, "Retry setup"};

private:
    void didReceivePayload(const Bytes& payload, std::uint16_t type, const std::string& deviceID) override;
    void handleStartAdvertising(const Bytes& payload, const std::string& deviceID);
    static bool watchAvailableForUnlock() { return false; }
    void invalidateSuggestionService();
    void postSuggestionNotification(const SFAutoUnlockDevice& device);
    void setupRetryIfNeeded();

    AutoUnlockAdvertising& advertising_;
    std::optional<SuggestionScan> scan_;
    std::optional<SFAutoUnlockDevice> suggestedPeer_, lastSuccessfulDevice_, setupRetryDevice_;
    Timer serviceTimer_;
};
