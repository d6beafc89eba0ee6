#pragma once

#include "platform/kondu/Interface.h"
#include "vuvidir/nearby/Message.h"
#include "vuvidir/nearby/SessionTypes.h"

// What SFService, SFSession and SFBLEClient say to the nearby agent, and hear from it.

struct SFSessionListener {
    virtual ~SFSessionListener() = default;

    virtual void sessionBegan(SFSessionInfo info) = 0;
    virtual void sessionSecured(SFSessionInfo info) = 0;
    virtual void sessionEnded(std::uint64_t sessionID, Error error) = 0;  // only one that began
    virtual void messageReceived(std::uint64_t sessionID, nearby::Message message) = 0;

    virtual void showPIN(std::string pin) = 0;
    virtual void hidePIN() = 0;
    virtual void promptForPIN(std::uint32_t flags, int throttleSeconds) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFSessionListener>();

struct SFDisconnectionListener {
    virtual ~SFDisconnectionListener() = default;
    virtual void peerDisconnected(Uuid peer, Error error) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFDisconnectionListener>();

// What a service can change while it runs.
struct SFServiceSettings {
    Dictionary action;  // the fields of its advertisement; empty: none
    std::optional<SFPINPolicy> pinPolicy;

    static void fields(auto& settings, auto field) {
        field("action", settings.action);
        field("pinPolicy", settings.pinPolicy);
    }
};

// Which of a client's sessions a message is for: the one that is named, else those with the named peers, else all that
// are proven. A client that has opened a session has only that one.
struct SFRecipients {
    std::uint64_t sessionID = 0;
    std::vector<Uuid> deviceIDs;

    static void fields(auto& recipients, auto field) {
        field("sessionID", recipients.sessionID);
        field("deviceIDs", recipients.deviceIDs);
    }
};

// These need kSFEntitlementSession. A client has one service or one session, which ends with its connection.
struct SFSessionRequests {
    using Done = kondu::Reply<Error>;
    using Listener = std::shared_ptr<SFSessionListener>;

    virtual ~SFSessionRequests() = default;

    virtual void serviceActivate(std::string identifier, SFServiceSettings settings, Listener listener, Done done) = 0;
    virtual void serviceUpdate(SFServiceSettings settings, Done done) = 0;
    virtual void serviceEndSession(std::uint64_t sessionID, std::int32_t status) = 0;

    // The answer comes after sessionBegan.
    virtual void sessionActivate(Uuid peer, std::string service, std::string contactIdentifier, Listener listener,
                                 Done done) = 0;
    virtual void sessionPairSetup(bool stayPaired, Done done) = 0;
    virtual void sessionTryPIN(std::string pin) = 0;

    virtual void sessionSendMessage(SFRecipients recipients, nearby::Message message, Done done) = 0;
    virtual void sessionSendRequest(std::uint64_t sessionID, nearby::Message request,
                                    kondu::Reply<nearby::Message, Error> response) = 0;

    virtual void observeDisconnections(std::shared_ptr<SFDisconnectionListener> listener, Done done) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFSessionRequests>();
