// Who is who between two real daemons with their account agents.

#include <gtest/gtest.h>

#include "Daemon/status/Providers.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "VelmarIDAgent/TestAccounts.h"
#include "platform/notices/NotificationCenter.h"
#include "tests/beaming/ReceivingUser.h"
#include "tests/beaming/SendingUser.h"

namespace {

using Person = TestAccounts::Person;
using Profile = TwoDevices::Profile;

constexpr std::string_view everyone = kSFOperationDiscoverableModeEveryone;
constexpr std::string_view contactsOnly = kSFOperationDiscoverableModeContactsOnly;

const Person ann{"ann@example.com"}, bert{"bert@example.com"}, mallory{"mallory@example.com"};
// The e-mail address is the link between a card and an account: it equals the name the person
// signs in with. Mallory has no card, so she is a stranger on both devices.
const Contact annsCard{.identifier = "a", .givenName = "Ann", .familyName = "Lee", .emailAddresses = {ann.name}};
const Contact bertsCard{.identifier = "b", .givenName = "Bert", .familyName = "Roe", .emailAddresses = {bert.name}};
// The numbers of the sender's events in the order they came, the last being the end. A refusal
// reads the same whether the user declined or was never asked, so tests that care also look at the
// receiver's transfers.
const std::string sent = "11 3 6 5 9", refused = "11 3 4";
const Items note{{{"note.txt", "Milk and bread"}}};

// An account agent that shows whatever it was given.
struct Forger final : AccountIdentityProvider {
    // Identity and record are given separately, so that a test can pair one person's certificate
    // with another's record. The account state is good whatever the pair, and parsing a record
    // fails.
    Forger(SigningIdentity identity, Bytes record) : identity(std::move(identity)), record(std::move(record)) {}

    SFVelmarIDAccountState accountStateForVelmarID(const std::string&) override {
        return SFVelmarIDAccountState::allGood;
    }
    std::optional<SigningIdentity> copyIdentityForVelmarID(const std::string&) override { return identity; }
    Dictionary validationRecordInfoForVelmarID(const std::string&) override {
        return {{kVelmarIDAccountValidationRecordData, record}};
    }
    std::optional<SFVelmarIDContactInfo> contactInfoForVelmarID(const std::string&) override { return {}; }
    void parseValidationRecordData(Bytes, std::function<void(Result<Dictionary>)> completion) override {
        completion(posixError(posix::notSupported));
    }

    const SigningIdentity identity;
    const Bytes record;
};

// Sofa is Bert's, and Ann is in his address book.
struct AtBerts : TwoDevices {
    // Accounts and address books are filled before the daemons start, and the users join after
    // that. Desk is itself not discoverable, as it only sends. The ten seconds let the devices
    // settle before a test looks for Sofa.
    explicit AtBerts(const Person& desksOwner, std::string_view sofasMode, Profile profile = Profile::computer)
        : TwoDevices(profile) {
        accounts.signIn(desk.device, desksOwner);
        accounts.signIn(sofa.device, bert);
        desk.saveContact(bertsCard);
        sofa.saveContact(annsCard);
        desk.start(kSFOperationDiscoverableModeOff);
        sofa.start(sofasMode);
        sender.emplace(desk);
        receiver.emplace(sofa);
        world.advance(10s);
    }

    void forge(BeamingDevice& device, SigningIdentity identity, Bytes record) {
        device.daemon().run([&] {
            // Publishing has to happen inside the daemon's program, and the notice after it tells
            // the daemon that its identity is another one now. The second that follows lets it act
            // on that.
            publishProvider<AccountIdentityProvider>(std::make_shared<Forger>(identity, record));
            NotificationCenter::current()->post(SFVelmarIDIdentityDidChangeNotification);
        });
        world.advance(1s);
    }

    // Needs no answer to a probe, as a sender with bad intentions would not.
    SFNodeRef announcedNode() const {
        // Something must be published already, which a handheld for contacts only does not do
        // until it is woken.
        const ServiceInstance service = discovery.published().at(0).service;
        const SFNodeRef node = SFNodeCreate("Sofa", service.name);
        node->serviceName = service.name;
        node->domain = service.domain;
        return node;
    }

    std::string send(const SFNodeRef& node) {
        sender->send(node, note);
        sender->awaitEnd(5min);
        // The sender may be done a moment before the receiver is, so the receiver gets another
        // second before a test looks at Sofa.
        world.advance(1s);
        return sender->eventsText();
    }

    // Throws if Sofa was never asked, which fails the test.
    const SFFlicketTransferMetaData& shown() const { return receiver->transfers.at(0).record.metaData; }

    // The users are declared last and so go first, while the world and the accounts they work with
    // still exist.
    TestAccounts accounts{world};
    std::optional<SendingUser> sender;
    std::optional<ReceivingUser> receiver;
};

TEST(People, ContactsSeeEachOtherByName) {
    AtBerts home(ann, contactsOnly);
    const SFNodeRef sofa = home.sender->find();
    ASSERT_TRUE(sofa);
    // The name comes from the card on Desk; Sofa in turn shows Ann by the name on its own card.
    EXPECT_EQ(sofa->displayName, "Bert Roe");

    EXPECT_EQ(home.send(sofa), sent);
    EXPECT_EQ(home.shown().senderCompositeName, "Ann Lee");
    EXPECT_TRUE(home.shown().isVerifiableIdentity);
    EXPECT_FALSE(home.shown().senderIsMe);
    EXPECT_TRUE(home.receiver->transfers[0].accepted);
    EXPECT_EQ(home.sofa.arrived(), note);
}

TEST(People, ABlockedContactNeitherSeesNorAsks) {
    AtBerts home(ann, everyone);
    // Being discoverable by everyone does not help here, as the block outweighs the mode. The user
    // would accept, so a refusal with no transfer shown can only come from the daemon.
    home.sofa.saveContact(annsCard, ContactStore::Blocked::yes);
    EXPECT_FALSE(home.sender->find());
    EXPECT_EQ(home.send(home.announcedNode()), refused);
    EXPECT_TRUE(home.receiver->transfers.empty());
}

TEST(People, TwoDevicesOfOneAccountNeedNoQuestion) {
    AtBerts home(bert, contactsOnly);
    // The user stays silent, so the send can only succeed if it does not wait for an answer.
    home.receiver->answer = Answer::none;
    const SFNodeRef sofa = home.sender->find();
    ASSERT_TRUE(sofa);
    EXPECT_EQ(home.send(sofa), sent);
    EXPECT_TRUE(home.shown().senderIsMe);
    EXPECT_EQ(home.sofa.arrived(), note);
}

// A case pairs a certificate with a record, each from the real authority or from another one. In
// the second case Mallory holds her own genuine certificate but shows Ann's genuine record: the
// two do not belong together, so she must not pass for Ann.
TEST(People, AStrangerPassesNeitherForAContactNorForMe) {
    enum Authority { real, other };
    const struct {
        const char* name;
        Person certified;
        Authority certifier;
        Person recorded;
        Authority recorder;
    } cases[] = {
        {"as herself", mallory, real, mallory, real},
        {"a contact's record", mallory, real, ann, real},
        {"my record", mallory, real, bert, real},
        {"a contact's record with another authority's certificate", ann, other, ann, real},
        {"my record with another authority's certificate", bert, other, bert, real},
        {"a contact by another authority", ann, other, ann, other},
        {"another authority's record that gives her a contact's address",
         mallory,
         real,
         {mallory.name, {ann.name}},
         other},
    };
    for (const auto& c : cases) {
        for (const std::string_view mode : {everyone, contactsOnly}) {
            SCOPED_TRACE(std::string(c.name) + ", " + std::string(mode));
            AtBerts home(mallory, mode);
            // A second set of accounts in the same world serves as the other authority: it can
            // certify the same names, but not with the real one's signature.
            const TestAccounts others(home.world);
            home.forge(home.desk, (c.certifier == real ? home.accounts : others).identityOf(c.certified),
                       (c.recorder == real ? home.accounts : others).validationRecordOf(c.recorded));
            home.receiver->answer = Answer::decline;

            EXPECT_EQ(home.sender->find() != nullptr, mode == everyone);
            // A send to the announced node goes past the failed search, so that Sofa itself has to
            // turn the stranger away.
            EXPECT_EQ(home.send(home.announcedNode()), refused);
            // Both modes end in the same refusal; this tells them apart. With everyone allowed the
            // user was asked once and declined, with contacts only there was no question at all.
            ASSERT_EQ(home.receiver->transfers.size(), mode == everyone);
            if (mode == contactsOnly) continue;
            // A stranger is shown by the name of the device, never by the name of the person whose
            // record was shown.
            EXPECT_EQ(home.shown().senderCompositeName, "Desk");
            EXPECT_FALSE(home.shown().isVerifiableIdentity || home.shown().senderIsMe || home.shown().canAutoAccept);
        }
    }
}

TEST(People, NothingGoesToAStrangerWhoHasTakenAContactsPlace) {
    for (const bool sameAuthority : {true, false}) {
        AtBerts home(ann, everyone);
        const SFNodeRef sofa = home.sender->find();
        ASSERT_TRUE(sofa);
        // The node was found while Bert was behind it, and only then is the identity swapped: once
        // for Mallory's real certificate, once for one in Bert's name from another authority. Desk
        // has to notice at the time of sending.
        home.forge(home.sofa,
                   sameAuthority ? home.accounts.identityOf(mallory) : TestAccounts(home.world).identityOf(bert),
                   home.accounts.validationRecordOf(bert));

        EXPECT_EQ(home.send(sofa), "11 10");
        EXPECT_TRUE(home.receiver->transfers.empty());
        // Sofa stays visible, but under its device name, since nothing proves any more that it is
        // Bert's.
        EXPECT_EQ(home.sender->find()->displayName, "Sofa");
    }
}

TEST(People, OnlyAContactWakesADeviceThatIsForContactsOnly) {
    AtBerts visitedByStranger(mallory, contactsOnly, Profile::handheld);
    EXPECT_FALSE(visitedByStranger.sender->find());
    // Desk did call, so Sofa slept on because it did not know the caller and not because it heard
    // nothing.
    EXPECT_EQ(visitedByStranger.ether.advertisements(bluetooth::Kind::serviceWake).size(), 1u);
    EXPECT_FALSE(visitedByStranger.sofa.device.log->contains("Flicket server enabled"));

    AtBerts home(ann, contactsOnly, Profile::handheld);
    EXPECT_TRUE(home.discovery.published().empty());
    const SFNodeRef sofa = home.sender->find();
    ASSERT_TRUE(sofa);
    EXPECT_EQ(home.send(sofa), sent);
    EXPECT_EQ(home.sofa.arrived(), note);

    // A wake lasts only as long as somebody wants it: within a minute of the end of browsing Sofa
    // has withdrawn its service.
    home.sender->stopBrowsing();
    home.world.advance(1min);
    EXPECT_TRUE(home.discovery.published().empty());
}

TEST(People, ASenderWakesItsReceiverAlsoWhenNobodyBrowsesAnyMore) {
    for (const bool daemonRestarts : {false, true}) {
        SCOPED_TRACE(daemonRestarts);
        AtBerts home(ann, contactsOnly, Profile::handheld);
        const SFNodeRef sofa = home.sender->find();
        ASSERT_TRUE(sofa);
        // Two ways for the browsing to end: the user stops it, or the daemon that did it is
        // replaced by a new one. The node found before must work after either.
        daemonRestarts ? home.desk.daemon().restart() : home.sender->stopBrowsing();
        home.world.advance(1min);
        // Makes sure that Sofa sleeps again; otherwise the send would prove nothing about waking.
        ASSERT_TRUE(home.discovery.published().empty());
        EXPECT_EQ(home.send(sofa), sent);
        EXPECT_EQ(home.sofa.arrived(), note);
        home.world.advance(1min);
        EXPECT_TRUE(home.discovery.published().empty()) << "kept awake for nothing";
    }
}

TEST(People, ADeviceThatRefusesASendIsGivenUpAndHiddenUntilItAnswersAgain) {
    AtBerts home(ann, everyone);
    const SFNodeRef sofa = home.sender->find();
    ASSERT_TRUE(sofa);
    home.network.setRefusing("Sofa", true);
    home.sender->send(sofa, note);
    // Long enough for Desk to try, be refused and drop Sofa from the list, although Sofa goes on
    // announcing itself.
    home.world.advance(8s);
    EXPECT_TRUE(home.sender->nearby().empty());

    home.network.setRefusing("Sofa", false);
    home.world.advance(10s);
    ASSERT_EQ(home.sender->nearby().size(), 1u);
    EXPECT_EQ(home.sender->nearby()[0]->displayName, "Bert Roe");
    // The node from before the trouble is still good, and the events are those of this send alone,
    // without any of the one that was refused.
    EXPECT_EQ(home.send(sofa), sent);
    EXPECT_EQ(home.sofa.arrived(), note);
}

}  // namespace
