/*
 * Asks for tokens through an authenticator that numbers its answers, so the text of a token tells
 * whether it was cached or newly asked for. The throttle is read back through the same simulated
 * device and clock.
 */
#include "VelmarIDAgent/SDVelmarIDToken.h"

#include <gtest/gtest.h>

#include "VelmarIDAgent/SDVelmarIDThrottle.h"
#include "platform/accounts/AccountAuthenticator.h"
#include "platform/testing/TestWorld.h"

namespace {

// Answers "token 1", "token 2" and so on, unless it is told to fail.
struct ScriptedAuthenticator : AccountAuthenticator {
    void authenticate(const AuthenticationContext& context, Completion completion) override {
        // Counts failed questions too, so a token's number is the number of times the
        // authenticator was asked.
        const std::string token = "token " + std::to_string(++questions);
        if (failure) return completion(failure);
        completion(AuthenticationResults{"id", {{context.serviceIdentifier, token}}});
    }

    int questions = 0;
    Error failure;
};

struct Tokens : testing::Test {
    Tokens() { phone.publishInEachProgram<AccountAuthenticator>(authenticator); }

    std::string tokenOf(const std::string& velmarID) {
        std::string answer;
        phone.run([&] {
            SDVelmarIDGetPNQToken(velmarID, nullptr, [&](const Result<PNQToken>& token) {
                answer = token ? token->pnqToken : std::to_string(token.error().code);
            });
        });
        // The completion writes to a local through a reference, so pending work has to finish
        // before the return.
        world.settle();
        return answer;
    }
    double secondsOfBackOff() { return toSeconds(phone.run(SDVelmarIDThrottleCopyNextDate) - world.engine.now()); }

    const std::shared_ptr<ScriptedAuthenticator> authenticator = std::make_shared<ScriptedAuthenticator>();
    TestWorld world;
    // Must stay below `world`, which makes it; members are initialised in the order they are
    // declared.
    TestDevice& phone = world.addDevice();
};

TEST_F(Tokens, AreCachedUntilClearedAlsoWithoutAnAccount) {
    phone.run([] { *AccountStore().setPrimaryAccount(Account{"ann", "1", "id", {"ann@example.com"}}); });
    EXPECT_EQ(tokenOf("ann"), "token 1");
    // An alias, even in another case, leads to ann's entry and asks nothing new.
    EXPECT_EQ(tokenOf("Ann@Example.com"), "token 1");
    EXPECT_EQ(tokenOf("stranger"), "token 2");
    phone.run([] { SDVelmarIDClearPNQTokenCache("stranger"); });
    EXPECT_EQ(tokenOf("stranger"), "token 3");
    EXPECT_EQ(tokenOf("ann"), "token 1");
    phone.run([] { SDVelmarIDClearPNQTokenCache(""); });
    EXPECT_EQ(tokenOf("ann"), "token 4");
    EXPECT_EQ(tokenOf(""), "-6705");
}

TEST_F(Tokens, LeaveAUserAloneWhoHasCancelled) {
    authenticator->failure = {std::string(authenticationErrorDomain), authenticationError::userCancelled};
    EXPECT_EQ(tokenOf("ann"), "-7003");
    EXPECT_EQ(secondsOfBackOff(), 86400);
    authenticator->failure = {};
    world.advance(5s);
    // Exactly five seconds after the cancel is still refused, without asking the authenticator.
    EXPECT_EQ(tokenOf("ann"), "201229");
    world.advance(1s);
    // Number 1 went to the cancelled question. The day of back-off is still running, but getting a
    // token does not consult it.
    EXPECT_EQ(tokenOf("ann"), "token 2");
}

TEST_F(Tokens, TheThrottleDoublesUpToADay) {
    for (int step = 0; step < 15; ++step) {
        phone.run(SDVelmarIDThrottleUpdate);
        // 16 << 12 is 65536; the next step would be 131072 and is held at 86400.
        EXPECT_EQ(secondsOfBackOff(), std::min(16 << step, 86400));
    }
    phone.run(SDVelmarIDThrottleReset);
    EXPECT_EQ(secondsOfBackOff(), 0);
}

}  // namespace
