#pragma once

#include "Daemon/core/CoreRegistry.h"
#include "Daemon/core/SDKonduDaemon.h"
#include "Daemon/stylus-setup/R509Link.h"
#include "platform/power/SFPowerSourceMonitor.h"
#include "platform/sensors/BrambleSystemMonitor.h"

// Pairs the stylus that is attached to a tablet, keeps one stylus paired, and drives the stylus card and the pill.
// Every event notes its fact in the session and calls run(), which walks the R509RunChain. Lives on its own queue; one
// for the program.
class SDR509SetupAgent final : public SDKonduDaemon,
                               public SDR509AgentProtocol,
                               public PLSRemoteAlertHandleObserver,
                               bluetooth::AccessoryProviderDelegate {
public:
    static std::shared_ptr<SDR509SetupAgent> shared();
    SDR509SetupAgent();

    void activate();  // once, from any queue. On any other device than a tablet with a stylus it only refuses clients

private:
    enum class Replay { no, attachEvent };

    static bool canPairStylus();
    void observeDebugNotifications();
    void begin();
    void observePowerSources();
    void observeSystem();
    void checkHomeScreen();
    void onQueue(std::function<void(SDR509SetupAgent&)> task);

    void run();
    void startSessionTimeout();
    void resetState(Replay replay = Replay::no);
    void releaseCard();
    void cleanup();
    void raceyInternalUnpairPreviousR509s();
    void bluetoothAddressChanged();

    void accessoryAttached(const bluetooth::Attachment& attachment, const Dictionary& info,
                           const Bytes& supportedPairTypes) override;
    void accessoryDetached(const bluetooth::Attachment& attachment) override;
    void blePairingStateUpdate(std::uint32_t validMask, bool btRadioOn, int pairingState, bool pairingModeOn) override;
    void blePairingInfoUpdate(const Array& pairInfoList) override;
    void blePairingDataUpdate(int pairType, const Bytes& data) override;

    std::string konduServiceName() const override { return std::string(kSFR509SetupServiceName); }
    std::shared_ptr<kondu::Target> exportedInterface() override { return exportAs<SDR509AgentProtocol>(this); }
    const kondu::Interface& remoteObjectInterface() const override { return kondu::interfaceOf<SFR509UIProtocol>(); }
    bool shouldAcceptNewConnection(const ConnectionRef& connection) override;
    void connectionEstablished(const ConnectionRef& connection) override;
    void connectionInvalidated(const ConnectionRef& connection) override;
    void enableBluetoothTapped() override;
    void pairTapped() override;

    using Handle = std::shared_ptr<PLSRemoteAlertHandle>;
    void remoteAlertHandleDidActivate(const Handle& handle) override;
    void remoteAlertHandleDidDeactivate(const Handle& handle) override;
    void remoteAlertHandleDidInvalidateWithError(const Handle& handle, const Error& error) override;

    const std::shared_ptr<Queue> q_;
    R509Session sessionState_;
    R509Interfaces interfaces_{sessionState_, q_};
    std::optional<R509Link> link_;
    std::optional<bluetooth::AccessoryProvider> bleProvider_;
    BrambleSystemMonitor systemMonitor_{q_};
    SFPowerSourceMonitor powerSourceMonitor_{q_};
    bool isActive_ = false, systemMonitorActivated_ = false, plHasStarted_ = false;
    std::vector<Subscription> notifications_;
    Subscription orientationObserver_;
};

void addStylusRows(CoreRegistry& registry);
