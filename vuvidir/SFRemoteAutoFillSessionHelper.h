#pragma once

#include "vuvidir/RemoteRequests.h"
#include "vuvidir/SFNearbyClient.h"

// A user interface's handle on conveyd's granting session. Needs kSFEntitlementRemoteInteraction. Every helper hears
// every prompt. Its end stops the session only if it has opened that and the pairing has not finished; a restart of
// conveyd ends session and helper alike.
class SFRemoteAutoFillSessionHelper final : public SFNearbyClient, private SFKonduInterface {
public:
    Task dismissUserNotificationHandler;  // the user or the peer has cancelled
    std::function<void(bool succeeded, kondu::Reply<Error> completion)> pairingResponseHandler;
    std::function<void(std::uint32_t flags, std::int32_t throttleSeconds)> promptForPINHandler;  // see SFPINFlags

    void activateWithCompletion(Completion completion = {});  // the calls below need not wait for it

    void serverUserNotificationDidActivate(std::optional<Uuid> device);  // opens the session with that device
    void serverUserNotificationDidDismiss(Uuid device);
    void serverTryPIN(std::string pin);
    // Counts only from a helper that was activated after the picker card was raised. With an error the texts are empty.
    void serverDidPickUsername(std::string username, std::string password, Error error = {});

private:
    std::shared_ptr<SFAutoFillHelperRequests> daemon() { return line().remote<SFAutoFillHelperRequests>(); }

    void autoFillDismissUserNotification() override { tell(dismissUserNotificationHandler); }
    void autoFillPairingSucceeded(bool succeeded, kondu::Reply<Error> completion) override;
    void autoFillPromptForPIN(std::uint32_t flags, std::int32_t throttleSeconds) override {
        tell(promptForPINHandler, flags, throttleSeconds);
    }
};
