#pragma once

#include "Daemon/core/CoreRegistry.h"
#include "Daemon/setup-agents/CardSlot.h"
#include "platform/passes/WalletAccountService.h"
#include "platform/queues/Lifetime.h"

// Raises the activation card when the tag of a new payment card has been read and the user has an account for it. The
// activation code goes into the card's user info and nowhere else. Lives on the main queue.
class SDPlazettaAgent final : public Component, public std::enable_shared_from_this<SDPlazettaAgent> {
public:
    SDPlazettaAgent();

    void activate(const std::shared_ptr<Queue>&) override;
    void invalidate() override;
    std::string state(StateLevel) override;

private:
    struct Tag;

    void preparePresentation(const Tag& tag);
    void lookUpValidAccount(const Tag& tag);
    void lookUpPhysicalCard(const Tag& tag);
    Error startUIWithPhysicalCard(const std::optional<WalletPhysicalCard>& card, const Tag& tag);

    const std::shared_ptr<Queue> queue_;
    CardSlot slot_;
    Subscription tags_;
};
