#pragma once

#include "platform/chatter/sessions/Letter.h"
#include "platform/chatter/sessions/Outbox.h"
#include "platform/chatter/sessions/QDNSession.h"

// A session whose service has a database: it sends and receives the items of chats. docs/inside/messaging-daemon.md
// tells their road.
class MessageSession : public QDNSession {
public:
    MessageSession(Chatterhub& hub, IMDAccount& account, std::string_view topic);

    // For a GUID that is known it only tells how that message stands.
    void sendMessage(IMItem message, const std::string& identifier, ChatStyle style) override;
    void sendAgain(const IMItem& stored, const IMDChat& chat) override { outbox_.add(stored, chat); }
    void withdraw(const IMItem& stored) override { outbox_.withdraw(stored); }
    void withdrawDeleted() override { outbox_.withdrawDeleted(); }
    void storeWasSwitched() override { outbox_.reload(); }

    // For the outbox: to whom an item goes, how its files go, and its letter to one of them.
    virtual std::vector<std::string> addressesFor(const IMItem& item, const IMDChat& chat) const = 0;
    virtual std::unique_ptr<Packing> pack(const IMItem& message, Packing::Done done) = 0;
    virtual Result<void> postItem(const IMItem& item, const IMDChat& chat, const Parcels& parcels,
                                  const Outbox::Posting& posting) = 0;

protected:
    std::optional<IMDChat> existingChat(const std::string& identifier, ChatStyle style) const;
    IMDChat newChat(const std::string& identifier, ChatStyle style, const std::string& ownAddress) const;
    std::string ownAddressIn(const IMDChat& chat) const;

    // Commits the item, which is the user's, with the chat, and sends it; else tells that it has failed.
    bool submit(IMItem item, IMDChat chat);
    // Commits what a peer has sent to the chat, or a copy of what the user has. It is no younger than when the
    // neighbourhood took it, whatever the sender's clock has shown.
    Result<void> admit(IMItem content, const IMDChat& seenBySender, const Parcels& parcels, Date takenAt);

    void loginStatusChanged() override;

    Outbox outbox_{hub_, *this};

private:
    void join(const Arguments& given);
    void refuse(IMItem item, const IMDChat& chat, std::string_view why, SendError error = SendError::other);

    void didSendWithSuccess(QDNService&, const Account&, const std::string& identifier, bool, const Error& error,
                            const QDNMessageContext&) override;
    void serviceSpaceDidBecomeAvailable(QDNService&) override { outbox_.proceed(); }
};
