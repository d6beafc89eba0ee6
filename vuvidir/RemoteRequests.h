#pragma once

#include "platform/kondu/Interface.h"
#include "vuvidir/SFRemoteTextPayload.h"

// What conveyd says to a client's remote-interaction session or auto-fill helper. Each overrides its own.
struct SFKonduInterface {
    virtual ~SFKonduInterface() = default;

    virtual void autoFillDismissUserNotification() {}
    virtual void autoFillPairingSucceeded(bool /*succeeded*/, kondu::Reply<Error> /*completion*/) {}
    virtual void autoFillPromptForPIN(std::uint32_t /*flags*/, std::int32_t /*throttleSeconds*/) {}

    virtual void remoteInteractionSessionRemoteTextEvent(Dictionary /*data*/) {}
    virtual void remoteInteractionSessionTextSessionDidBegin(SFRemoteTextSessionInfo) {}
    virtual void remoteInteractionSessionTextSessionDidChange(SFRemoteTextSessionInfo) {}
    virtual void remoteInteractionSessionTextSessionDidEnd(SFRemoteTextSessionInfo) {}
    virtual void remoteInteractionSessionEnded(Error) {}
};
template <>
const kondu::Interface& kondu::interfaceOf<SFKonduInterface>();

// Both of these need kSFEntitlementRemoteInteraction. A client has one session and one helper, which end with its
// connection; a second activation changes nothing. Before the first, all else fails with kSFStatusNotPrepared.

struct SFRemoteInteractionRequests {
    using Done = kondu::Reply<Error>;

    virtual ~SFRemoteInteractionRequests() = default;

    virtual void remoteInteractionSessionActivate(std::optional<Uuid> peer, std::shared_ptr<SFKonduInterface> client,
                                                  Done done) = 0;
    virtual void remoteInteractionSessionClearText(Done done) = 0;
    virtual void remoteInteractionSessionCommitText(Done done) = 0;
    virtual void remoteInteractionSessionDeleteTextBackward(Done done) = 0;
    virtual void remoteInteractionSessionInsertText(std::string text, Done done) = 0;
    virtual void remoteInteractionSessionSetText(std::string text, Done done) = 0;
    virtual void remoteInteractionSessionSendPayload(Dictionary data, Done done) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFRemoteInteractionRequests>();

struct SFAutoFillHelperRequests {
    using Done = kondu::Reply<Error>;

    virtual ~SFAutoFillHelperRequests() = default;

    virtual void autoFillHelperActivate(std::shared_ptr<SFKonduInterface> client, Done done) = 0;
    virtual void autoFillHelperDidPickUsername(std::string username, std::string password, Error error, Done done) = 0;
    virtual void autoFillHelperTryPIN(std::string pin, Done done) = 0;
    virtual void autoFillHelperUserNotificationDidActivate(std::optional<Uuid> device, Done done) = 0;
    virtual void autoFillHelperUserNotificationDidDismiss(Uuid device, Done done) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFAutoFillHelperRequests>();
