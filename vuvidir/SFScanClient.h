#pragma once

#include <map>
#include <set>

#include "platform/queues/Timer.h"
#include "vuvidir/DiscoveryRequests.h"
#include "vuvidir/SFNearbyClient.h"

// What SFDeviceDiscovery and SFBLEScanner have in common. Each report is a new snapshot. A device is found once, and
// lost once: after 10 s without a sighting at or above the threshold, or at once when Bluetooth goes off, the filter no
// longer has it or conveyd ends. The scan outlasts a restart of conveyd, and waits for Bluetooth.
class SFScanClient : public SFNearbyClient, private SFSightingListener {
public:
    // These count at the activation.
    std::uint32_t changeFlags = 0;  // SFDeviceChangeFlags: what the changed handler is called for
    std::string purpose;            // for the state dump
    Duration timeout{};             // from the activation; fires once and stops nothing. Zero: none
    Task timeoutHandler;

    // These may change while it runs.
    void setDeviceFilter(const std::optional<std::set<Uuid>>& identifiers);  // nothing: everybody
    void setScanRate(std::uint32_t rate);
    void setRssiThreshold(int threshold);
    void setOverrideScreenOff(bool overrides);
    std::uint32_t scanRate() const { return settings_.scanRate; }
    int rssiThreshold() const { return settings_.rssiThreshold; }

    void activateWithCompletion(Completion completion = {});  // once

protected:
    virtual void choose(SFScanSettings& settings) const = 0;  // what to scan for
    // Each answers what tell() does.
    virtual bool reportFound(const SFDevice& device) = 0;
    virtual bool reportChanged(const SFDevice& device, std::uint32_t changes) = 0;
    virtual bool reportLost(const SFDevice& device) = 0;

private:
    enum class State { idle, activating, active, failed };

    template <class T>
    void change(T SFScanSettings::*setting, T value);
    void ask();
    void answered(const Error& error);
    void carryOver(SFDevice& device);

    void deviceFound(SFDevice device) override;
    void deviceChanged(SFDevice device, std::uint32_t changes) override;
    void deviceLost(SFDevice device) override;
    void interrupted() override;
    void stopped() override { timeoutTimer_.reset(); }

    SFScanSettings settings_;
    State state_ = State::idle;
    Completion completion_;
    Instant activated_;
    std::optional<Timer> timeoutTimer_;
    std::map<Uuid, SFDevice> devices_;  // found, as last reported
};
