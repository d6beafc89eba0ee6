#pragma once

#include "platform/chatter/sessions/MessageSession.h"

// Messages between accounts: with groups, receipts, and all of it told to the user's other devices too.
class QuilletSession final : public MessageSession {
public:
    QuilletSession(Chatterhub& hub, IMDAccount& account);

    void sendReceipt(Receipt receipt, const IMItem& message) override;
    void sendDeleteCommand(const Dictionary& command, const std::string& chatGUID) override;
    void updateDisplayName(const std::string& name, const std::string& fromName, const std::string& identifier,
                           ChatStyle style) override;

    void storeWasSwitched() override;

    std::vector<std::string> addressesFor(const IMItem& item, const IMDChat& chat) const override;
    std::unique_ptr<Packing> pack(const IMItem& message, Packing::Done done) override {
        return Packing::throughStorage(hub_, message, std::move(done));
    }
    Result<void> postItem(const IMItem& item, const IMDChat& chat, const Parcels& parcels,
                          const Outbox::Posting& posting) override;

private:
    void addGroupOperations();
    bool changeGroup(IMItem change, const std::string& identifier, ChatStyle style);
    std::string sharedAddress() const;
    void postToOwnDevices(const Letter& letter);

    void loginStatusChanged() override;
    Result<void> take(const Incoming& incoming) override;
    Result<void> deferAndFollow(const Letter& letter, const std::string& from);  // a receipt, or a delete command
    Result<void> follow(const Letter& letter, const std::string& from);
    Result<void> followDeferred();
    void catchUp();  // with what was deferred, again and again until that has worked
    Result<void> takeItem(const Letter& letter, const Incoming& incoming);
    Result<void> takeView(const Letter& letter, const Incoming& incoming);
    std::optional<IMDChat> chatSeenBySender(const Letter& letter, const Incoming& incoming, const IMItem& item) const;
    std::string authorOf(const Letter& letter, const Incoming& incoming) const;
    // They are informed a moment later, so that they write to the right people.
    void noteWhoLacksNews(const IMDChat& known, const IMDChat& seenBySender, const Letter& letter,
                          const std::string& author);
    void inform();
    Result<void> takeReceipt(Receipt receipt, const std::string& guid, const std::string& from, MessageTime time);
    void hasBeenDeliveredWithContext(QDNService&, const Account&, const std::string& identifier,
                                     const QDNMessageContext&) override;

    Backoff catchingUp_;
    std::set<std::pair<std::string, std::string>> uninformed_;  // the GUIDs of chats, each with an address
    Timer informing_;
};
