#pragma once

#include "platform/chatter/sessions/MessageSession.h"

// Messages over the telephone network: one to one number, without groups, receipts or copies. Files go inside.
class SMSSession final : public MessageSession {
public:
    SMSSession(Chatterhub& hub, IMDAccount& account);

    std::vector<std::string> addressesFor(const IMItem& item, const IMDChat& chat) const override;
    std::unique_ptr<Packing> pack(const IMItem& message, Packing::Done done) override {
        return Packing::asMMS(hub_, message, std::move(done));
    }
    Result<void> postItem(const IMItem& item, const IMDChat& chat, const Parcels& parcels,
                          const Outbox::Posting& posting) override;

private:
    Result<void> take(const Incoming& incoming) override;
    void loginStatusChanged() override;
};
