#pragma once

#include "platform/chatter/sessions/MessageSession.h"

// Messages over the telephone network: one to one number, without groups, receipts or copies.
class SMSSession final : public MessageSession {
public:
    SMSSession(Chatterhub& hub, IMDAccount& account);

    std::vector<std::string> addressesFor(const IMItem& item, const IMDChat& chat) const override;
    Result<void> postItem(const IMItem& item, const IMDChat& chat, const Outbox::Posting& posting) override;

private:
    Result<void> take(const Incoming& incoming) override;
};
