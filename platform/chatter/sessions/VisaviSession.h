#pragma once

#include <deque>

#include "platform/chatter/sessions/QDNSession.h"

// The signalling of calls: what one side's call app says reaches the other's. A conference whose invitation has
// "audioOnly" among its properties is the audio app's, any other the video app's. Nothing is stored.
class VisaviSession final : public QDNSession {
public:
    VisaviSession(Chatterhub& hub, IMDAccount& account);

private:
    struct Signal;
    struct Conference {
        std::string id, person, ownAddress;
        bool isAudio = false;
        std::string invitation;  // its identifier, until it is reported
    };

    void send(const Signal& signal, const std::string& person);
    Conference& conferenceFor(const Signal& signal, const std::string& person, const std::string& ownAddress);
    Broadcaster listenersOf(const Conference& conference) const;

    Result<void> take(const Incoming& incoming) override;
    void didSendWithSuccess(QDNService&, const Account&, const std::string& identifier, bool success, const Error&,
                            const QDNMessageContext&) override;

    std::deque<Conference> conferences_;  // the latest few
};
