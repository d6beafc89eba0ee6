/*
 * One object serves three sides: clients that connect over kondu, the daemon's readers of the
 * watch's lock and wrist state, and the message service that calls it as a delegate. Device
 * reports lead to a connection check, while changes of state lead to a sync, each through a
 * coalescer of its own. What arrives from the watch ends in two atomics, a battery object and a
 * date.
 */
#pragma once

#include <atomic>

#include "Daemon/core/CoreRegistry.h"
#include "Daemon/core/SDKonduDaemon.h"
#include "Daemon/setup-agents/accessories/WatchBattery.h"
#include "Daemon/status/Providers.h"
#include "platform/power/SFPowerSourceMonitor.h"
#include "platform/qdn/QDNService.h"
#include "vuvidir/BrambleCoalescer.h"
#include "vuvidir/SFPairedDeviceProtocols.h"

// Keeps a phone told of its watch's lock, wrist and battery. The phone asks while it knows no battery; the watch
// answers, and tells each change. Each hears only its active paired device. Lives on a queue of its own, as long as the
// program; the two states may be read from any.
class SDPairedDeviceAgent final : public SDKonduDaemon,
                                  public Component,
                                  public PairedWatchProvider,
                                  public SFPairedDeviceDaemonInterface,
                                  private QDNServiceDelegate {
public:
    static std::shared_ptr<SDPairedDeviceAgent> sharedAgent();
    SDPairedDeviceAgent();

    void activate(const std::shared_ptr<Queue>&) override;

    // Reads the atomic without going through queue_. Lock and wrist are loaded separately, so a
    // caller who reads both may get them from two different messages.
    std::int32_t lockState() override { return lockStatePairedDevice_; }
    WristState wristState() override { return wristStatePairedDevice_; }

    void requestAnimationDateWithCompletion(kondu::Reply<std::optional<Date>, Error> completion) override;
    void sendAnimationDate(Date) override {}
    void initialViewControllerDidAppear() override;
    void initialViewControllerDidDisappear() override;
    void sendDismissUIWithReason(std::int64_t) override {}
    void sendDashboardEntryWithName(std::string, Dictionary) override {}
    void triggerChargingUIWithDismissHandler(kondu::Reply<Error> dismissHandler) override;

private:
    // SDKonduDaemon
    std::string konduServiceName() const override { return kSFPairedDeviceServiceName; }
    std::shared_ptr<kondu::Target> exportedInterface() override;
    const kondu::Interface& remoteObjectInterface() const override;
    bool shouldAcceptNewConnection(const ConnectionRef&) override { return true; }
    void connectionEstablished(const ConnectionRef& connection) override;
    void connectionInvalidated(const ConnectionRef& connection) override;

    // QDNServiceDelegate
    void incomingUnhandledProtobuf(QDNService&, const Account&, const QDNProtobuf& protobuf, const std::string& fromID,
                                   const QDNMessageContext& context) override;
    void didSendWithSuccess(QDNService&, const Account&, const std::string& identifier, bool success,
                            const Error& error, const QDNMessageContext& context) override;
    // The three reports are handled alike. Their device lists are ignored, because the check reads
    // the service's devices afresh when it runs; the text is only for the log.
    void devicesChanged(QDNService&, const Devices&) override { checkConnectionSoon("devices"); }
    void nearbyDevicesChanged(QDNService&, const Devices&) override { checkConnectionSoon("nearby devices"); }
    void connectedDevicesChanged(QDNService&, const Devices&) override { checkConnectionSoon("connected devices"); }

    void onqueue_start();
    void watchOwnState();
    void powerSourceChanged(const SFPowerSource& source);
    void startCoalescers();

    void checkConnectionSoon(const char* changed);
    void qdnUpdateConnectedState();
    void clearWatchState();
    void qdnTriggerSync();
    void qdnEnsureSynced();
    void qdnSendStateUpdate(const WatchMessage& message);
    void take(const WatchMessage& message);
    void setLockState(std::int32_t state);
    void setWristState(WristState state);

    // Must stay above the members whose initialisers use it, such as the battery, the power
    // monitor and the timers, since members are built in the order of declaration.
    const std::shared_ptr<Queue> queue_;
    const bool isWatch_;
    // Atomic because the getters may run on any thread while queue_ writes. Both start as unknown
    // and return to it when the watch disconnects or changes.
    std::atomic<std::int32_t> lockStatePairedDevice_ = unknownWatchLockState;
    std::atomic<WristState> wristStatePairedDevice_ = WristState::unknown;
    std::optional<Date> animationDateReceived_;
    WatchBattery watchBattery_{queue_};

    // The internal battery's last values, kept to tell whether a new reading matters and to fill
    // the next update. Empty before the first reading and after the battery is lost.
    std::optional<WatchMessage::Power> powerSourceMessage_;
    SFPowerSourceMonitor powerSourceMonitor_{queue_};
    // Set on a watch only.
    Subscription ownLockChanges_, ownWristChanges_;

    std::string connectedDeviceID_;  // empty: none
    // The first fires once after the start; the second is armed for each newly connected device
    // and cancelled when none is left.
    Timer startDelay_, connectionSyncDelay_;
    std::optional<BrambleCoalescer> qdnConnectionCoalescer_, qdnSyncCoalescer_;  // from the end of the start's delay on
    QDNService service_{WatchMessage::topic};
};
