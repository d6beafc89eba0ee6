/*
 * Waits for a wallet tag notification and opens the card activation UI for it. A tag passes
 * through a chain: the suppression check, the account lookup, the lookup of an inactive physical
 * card, and the start of the UI, where the activation code and the card's state are checked. The
 * lookups answer asynchronously, so the tag is copied along from step to step, and the last step
 * returns to queue_. Test flags in the tag can relax the account and card checks.
 */
#include "Daemon/setup-agents/accessories/SDPlazettaAgent.h"

#include "Daemon/core/ClientAssertions.h"
#include "Daemon/setup-agents/CardGate.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/queues/Program.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Queues.h"
#include "vuvidir/SFTestFlags.h"

namespace {

constexpr Log plazettaLog{"SDPlazettaAgent"};
// Separate bits of one 64-bit value, so both can be set at once. The second needs the ull suffix,
// as a plain int can't be shifted by 32.
constexpr std::uint64_t testModeFlag = 1, noCardTestFlag = 1ull << 32;

}  // namespace

// As any program may have posted it.
struct SDPlazettaAgent::Tag {
    std::optional<std::string> activationCode;
    Dictionary testInfo;

    bool hasTestFlag(std::uint64_t flag) const { return SFTestFlagsFromString(testInfo.get("testParams", "")) & flag; }
};

SDPlazettaAgent::SDPlazettaAgent() : queue_(SFMainQueue()), slot_(queue_, plazettaLog, {"Alert handle", "Alert"}) {}

// Observing waits for notewaved, and the daemon's start should not.
void SDPlazettaAgent::activate(const std::shared_ptr<Queue>&) {
    // Only the observing itself runs in the background. The subscription is then carried back to
    // queue_, so that tags_ is set there.
    queue_->program.background(weakly(this, [](SDPlazettaAgent& self) {
        const auto tags = std::make_shared<Subscription>(DistributedCenter::current()->observe(
            {.name = std::string(walletTagNotification),
             .behaviour = DistributedCenter::WhileSuspended::deliverImmediately,
             .queue = self.queue_},
            weakly(&self, [](SDPlazettaAgent& agent, const DistributedNotification& read) {
                agent.preparePresentation({read.object, read.userInfo});
            })));
        self.queue_->async(weakly(&self, [tags](SDPlazettaAgent& agent) {
            agent.tags_ = std::move(*tags);
            plazettaLog.info("Activate");
        }));
    }));
}

void SDPlazettaAgent::invalidate() {
    plazettaLog.info("Invalidate");
    tags_.cancel();
}

void SDPlazettaAgent::preparePresentation(const Tag& tag) {
    if (gSDVelmarCardActivationSuppressed())
        return plazettaLog.info("Suppressing presentation preparation due to assertion");
    plazettaLog.info("Preparing presentation");
    lookUpValidAccount(tag);
}

void SDPlazettaAgent::lookUpValidAccount(const Tag& tag) {
    plazettaLog.info("Look up valid account");
    WalletAccountService::sharedInstance()->defaultAccountForFeature(
        WalletFeature::card,
        weakly(this, [tag](SDPlazettaAgent& self, const WalletAccount& account, const Error& error) {
            // The test mode flag lets the chain go on whatever the account's state.
            if (account.state == WalletAccount::State::valid || tag.hasTestFlag(testModeFlag))
                return self.lookUpPhysicalCard(tag);
            plazettaLog.info("### Look up valid account failed with state: %{public}@, error: %{public}@",
                             WalletAccountStateToString(account.state), error);
        }));
}

// On the account service's queue.
void SDPlazettaAgent::lookUpPhysicalCard(const Tag& tag) {
    plazettaLog.info("Look up valid physical card");
    // Holds the queue and a weak reference rather than the agent, so a slow lookup doesn't keep
    // the agent alive.
    const auto found = [tag, queue = queue_, weak = weak_from_this()](std::optional<WalletPhysicalCard> card) {
        // With only the test mode flag, value 1, a missing card is replaced by a default one. With
        // both flags, value 4294967297, it stays missing, which tests the path without a card.
        if (!card && tag.hasTestFlag(testModeFlag) && !tag.hasTestFlag(noCardTestFlag)) {
            plazettaLog.info("Look up valid physical card - creating fake card");
            card.emplace();
        }
        queue->async([=] {
            const auto self = weak.lock();
            // If the agent is gone by now, the empty error ends the chain without a log entry.
            if (const Error error = self ? self->startUIWithPhysicalCard(card, tag) : Error())
                plazettaLog.error("### Start UI failed: %{public}@", error);
        });
    };
    WalletAccountService::sharedInstance()->inactivePhysicalCardForFeatureIdentifier(WalletFeature::card, found);
}

// A missing activation code is an error, but a missing card is not: the UI then starts without
// one.
Error SDPlazettaAgent::startUIWithPhysicalCard(const std::optional<WalletPhysicalCard>& card, const Tag& tag) {
    using State = WalletPhysicalCard::State;
    if (!tag.activationCode) return statusError(kSFStatusParameter, "Missing activation code");
    if (card) {
        // A state given in the test info takes the place of the card's own, so each state can be
        // tried with any card.
        const State state{tag.testInfo.get("physicalCard", static_cast<std::uint64_t>(card->state))};
        if (state == State::unknown || state == State::removed)
            return statusError(kSFStatusParameter, formatText("Physical card has invalid state %@",
                                                              WalletPhysicalCardStateToString(state)));
    }
    if (const Error refusal = cardRefusal(cardMask::paymentCard, slot_.showing())) return refusal;

    plazettaLog.info("Starting the card UI for the card %@", card ? card->identifier : "(none)");
    Dictionary userInfo = tag.testInfo;
    // Written after the test info is copied, so that an entry of the same name there can't replace
    // the real code.
    userInfo["activationCode"] = *tag.activationCode;
    // A failure to start returns from here with its error, which the caller logs.
    TRY(slot_.start("PlazettaActivationMainController", {std::move(userInfo)}));
    plazettaLog.info("Started the card UI");
    return {};
}

std::string SDPlazettaAgent::state(StateLevel) {
    return formatText("-- SDPlazettaAgent --\nSuppressed: %s\n", gSDVelmarCardActivationSuppressed());
}
