#pragma once

#include "platform/chatter/sessions/IMDServiceSession.h"
#include "platform/qdn/QDNService.h"

// A session that is carried by one topic of QDN. While it is logged out, what comes stays in the device's inbox.
class QDNSession : public IMDServiceSession, protected QDNServiceDelegate {
public:
    QDNSession(Chatterhub& hub, IMDAccount& account, std::string_view topic);

    std::vector<std::string> addresses() const override;

    // A new chat with a number is begun from this device's, if the account has it; any other from the main address.
    std::string addressForNewChatWith(const std::string& handle) const;
    // Answers the message's identifier. The options are QDN's.
    Result<std::string> post(const Dictionary& message, const std::string& to, const std::string& from,
                             Dictionary options = {});

    void withdrawPosted(const std::string& guid) { qdn_.withdraw(guid + "\n"); }

protected:
    // What a peer has sent, with the two addresses as the neighbourhood names them.
    struct Incoming {
        const Dictionary& message;
        std::string from, to;
        Date takenAt;            // by the neighbourhood's clock, so that all devices say the same
        Date takenAtByOurClock;  // by this device's, to tell its age
    };
    // An error means that it could not be stored: it comes again in a minute.
    virtual Result<void> take(const Incoming& incoming) = 0;
    Result<void> dropAsMalformed(const Incoming& incoming) const;

    std::string whyOffline() const override;
    void loginStatusChanged() override;

private:
    void incomingMessage(QDNService&, const Account&, const Dictionary& message, const std::string& fromID,
                         const QDNMessageContext& context) override;

    QDNService qdn_;
    bool isListening_ = false;
};
