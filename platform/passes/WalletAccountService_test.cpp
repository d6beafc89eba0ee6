/*
 * Plays the issuer and a wallet program on one phone: cards are written to the device directly,
 * then looked up and activated through the service. The fixture's helpers make its asynchronous
 * calls look synchronous by settling the world before they return what the completion left. The
 * test is one sequence, in which later steps build on the card states that earlier ones made.
 */
#include "platform/passes/WalletAccountService.h"

#include <gtest/gtest.h>

#include "platform/passes/PaymentFacts.h"
#include "platform/testing/TestWorld.h"

namespace {

using enum WalletActivationResult;

struct PaymentAccounts : testing::Test {
    std::optional<WalletPhysicalCard> lookUp() {
        std::optional<WalletPhysicalCard> found;
        app.run([&] {
            WalletAccountService::sharedInstance()->inactivePhysicalCardForFeatureIdentifier(
                WalletFeature::card, [&](auto card) { found = card; });
        });
        world.settle();
        return found;
    }

    // Stays empty if the completion has not run, so comparing with a result also checks that it
    // did.
    std::optional<WalletActivationResult> activate(const WalletPhysicalCard& card, const std::string& code) {
        std::optional<WalletActivationResult> result;
        app.run([&] {
            WalletAccountService::sharedInstance()->activatePhysicalCard(card, code, WalletFeature::card,
                                                                         [&](auto answer) { result = answer; });
        });
        world.settle();
        return result;
    }

    // The order matters: the phone comes from the world and the program from the phone.
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestProgram& app = phone.client();
};

TEST_F(PaymentAccounts, ACardIsActivatedOnceAndOnlyByItsOwnCode) {
    EXPECT_FALSE(lookUp());
    EXPECT_EQ(activate({}, "first code"), noPhysicalCard);

    *issuePhysicalCard(phone.device, "Ada", "first code");
    *issuePhysicalCard(phone.device, "Kim", "second code");
    EXPECT_EQ(Facts(phone.device).value(facts::paymentAccounts).description().find("first code"), std::string::npos);
    const WalletPhysicalCard first = lookUp().value();
    EXPECT_EQ(first.nameOnCard, "Ada");
    // A code that is right for Kim's card must not open Ada's.
    EXPECT_EQ(activate(first, "second code"), incorrectActivationCode);

    *Facts(phone.device).set(facts::cardActivationResult, 4);
    // The issuer's refusal must leave the card issued, or the success below could not follow.
    EXPECT_EQ(activate(first, "first code"), noInternetConnection);
    *Facts(phone.device).set(facts::cardActivationResult, 0);
    EXPECT_EQ(activate(first, "first code"), success);
    EXPECT_EQ(activate(first, "first code"), alreadyActivated);

    // Ada's card is no longer issued, so the search goes on to the second.
    EXPECT_EQ(lookUp()->nameOnCard, "Kim");
    EXPECT_EQ(activate(*lookUp(), "second code"), success);
    EXPECT_EQ(lookUp()->nameOnCard, "Ada") << "the first, once none is inactive";
    EXPECT_EQ(lookUp()->state, WalletPhysicalCard::State::activated);
}

}  // namespace
