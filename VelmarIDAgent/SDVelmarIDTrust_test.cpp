/*
 * Checks which certificate chains and validation records a device accepts once it has the anchor
 * of the test accounts. Two authorities are set up, and the device gets the anchor of one; the
 * other makes papers for the same person that differ in who signed them. The last test signs a
 * device in and checks that the status monitor finds all it needs.
 */
#include "Daemon/status/SDVelmarIDTrust.h"

#include <gtest/gtest.h>

#include "Daemon/core/TestConveyd.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "VelmarIDAgent/TestAccounts.h"
#include "platform/crypto/Digest.h"
#include "platform/crypto/SignedData.h"
#include "platform/values/PropertyList.h"
#include "platform/values/Text.h"
#include "vuvidir/Queues.h"

namespace {

struct AccountTrust : testing::Test {
    TestWorld world;
    TestDevice& phone = world.addDevice();
    const TestAccounts accounts{world}, strangers{world};
    const TestAccounts::Person ann{.name = "Ann@example.com", .phones = {"+1 (555) 010-0001"}};
};

TEST_F(AccountTrust, AChainMustLeadToTheAnchorAndNameTheAccount) {
    const std::string name = TestAccounts::accountIdentifierOf(ann);
    const CertificateChain anns = accounts.identityOf(ann).chain;
    const SigningIdentity bobs = accounts.identityOf({"bob@example.com"});
    const auto terms = CertificateTerms::lasting(name, world.engine.wallTime(), 1);
    // Runs the form with a callback and the synchronous one on the same input, and requires the
    // same verdict from both.
    const auto statusOf = [&](const CertificateChain& chain, const std::string& account) {
        const SDVelmarIDVerifiedIdentity identity{account};
        std::optional<std::pair<bool, std::int64_t>> later;
        const Error error = phone.run([&] {
            SDVelmarIDAuthenticateCertificateChain(chain, identity, SFMainQueue(),
                                                   [&](bool trusted, std::int64_t status) {
                                                       later = {trusted, status};
                                                   });
            // An empty chain is answered within the call, others later.
            EXPECT_EQ(later.has_value(), chain.empty());
            return SDVelmarIDAuthenticateCertificateChainSync(chain, identity).error();
        });
        world.settle();
        EXPECT_EQ(later, std::pair(!error, error.code));
        return error.code;
    };
    // Without an anchor the answer is "not prepared", not "untrusted".
    EXPECT_EQ(statusOf(anns, name), kSFStatusNotPrepared);
    accounts.giveAnchor(phone);
    EXPECT_EQ(statusOf(anns, name), 0);
    // The name must match to the letter. A good chain for another account, as bob's on the next
    // line, fails with the same code; 201219 is for chains that don't hold.
    EXPECT_EQ(statusOf(anns, upperAscii(name)), 201238);
    EXPECT_EQ(statusOf(bobs.chain, name), 201238);
    EXPECT_EQ(statusOf({}, name), -6705);
    EXPECT_EQ(statusOf(strangers.identityOf(ann).chain, name), 201219);
    // Names ann and is signed by bob, whose own chain leads to the anchor. An account's
    // certificate must not be able to issue others.
    EXPECT_EQ(statusOf(CertificateAuthority{bobs}.issueIdentity(terms).chain, name), 201219);
    // One second past the end of the first certificate's validity turns the accepted chain into a
    // refused one.
    world.engine.setWallTime(anns[0].notAfter().plusSeconds(1));
    EXPECT_EQ(statusOf(anns, name), 201219);
}

TEST_F(AccountTrust, OnlyTheServerCanMakeAValidationRecord) {
    accounts.giveAnchor(phone);
    const auto parse = [&](const Bytes& data) {
        return phone.run([&] { return SFVelmarIDParseValidationRecordData(data); });
    };
    const Bytes record = accounts.validationRecordOf(ann);
    const Dictionary content = *parse(record);
    // Hashes are taken from a common form: the address in lower case, the number as digits without
    // the plus sign.
    EXPECT_EQ(textsIn(content.at(recordKey::emailHashes)), std::vector{toHex(sha256("ann@example.com"))});
    EXPECT_EQ(textsIn(content.at(recordKey::phoneHashes)), std::vector{toHex(sha256("15550100001"))});

    Bytes altered = record;
    // Flips one bit in the first character of the phone hash, so the length stays the same and the
    // signature alone can give it away.
    altered.at(asText(record).find(toHex(sha256("15550100001")))) ^= 1;
    const Bytes bare = *plist::write(content);
    // In order: nothing, the content unsigned, a changed byte, a missing last byte, the right
    // content signed by an account instead of the server, and a complete record from the other
    // authority.
    for (const Bytes& forged : {Bytes(), bare, altered, Bytes(record.begin(), record.end() - 1),
                                signData(bare, accounts.identityOf(ann)), strangers.validationRecordOf(ann)})
        EXPECT_EQ(parse(forged).error().code, velmarIDStatus::notTrusted);
}

TEST_F(AccountTrust, TestAccountsGiveADeviceAllThatTheMonitorAsksFor) {
    accounts.signIn(phone, ann);
    TestProgram& daemon = installConveyd(phone, {addAccountAgentRows});
    world.settle();
    daemon.run([&] {
        const auto monitor = SDStatusMonitor::sharedMonitor();
        EXPECT_EQ(monitor->velmarIDAccountState(), SFVelmarIDAccountState::allGood);
        // Two certificates: the account's own and one above it.
        EXPECT_EQ(SDTrustChainForIdentity(monitor->copyMyVelmarIDSecIdentity().value()).chain.size(), 2u);
        EXPECT_EQ(monitor->myVelmarIDCommonName(), TestAccounts::accountIdentifierOf(ann));
        const Bytes record = monitor->myVelmarIDValidationRecord()->get(kVelmarIDAccountValidationRecordData, Bytes());
        EXPECT_TRUE(monitor->velmarIDValidateRecord(record));
    });
    EXPECT_TRUE(phone.log->contains("Agent state: all good."));
}

}  // namespace
