#include "Daemon/flicket/receiver/TestReceiver.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/contacts/ContactStore.h"
#include "platform/values/Binary.h"

namespace {

struct Senders : TestReceiver {
    struct Claim {
        std::optional<SigningIdentity> identity;
        Bytes record;
    };

    Senders() {
        signIn("me@example.com");
        saveContact({.identifier = "1",
                     .givenName = "Ada",
                     .familyName = "Byron",
                     .emailAddresses = {"ada@work.example", "ada@example.com"}});
        phone.run([] {
            *ContactStore().save({.identifier = "2", .givenName = "Mal", .emailAddresses = {"mal@example.com"}},
                                 ContactStore::Blocked::yes);
        });
    }

    Claim honest(const std::string& address) { return {identityOf(address), credentialsOf(address).record}; }

    // Nobody, an account that is no contact, and three who show a contact's record.
    std::vector<Claim> strangers() {
        const Bytes stolen = credentialsOf("ada@example.com").record;
        return {{},
                honest("eve@example.com"),
                {{}, stolen},
                {identityOf("eve@example.com"), stolen},
                {SigningIdentity::selfSigned("account.id-ada@example.com", world.engine.wallTime()), stolen}};
    }

    Sender& post(std::string_view path, const Claim& claim) {
        Dictionary body = askFor({"a.txt"});
        if (!claim.record.empty()) body["SenderRecordData"] = claim.record;
        Sender& sender = connect(claim.identity);
        sender.write(message(path, body));
        return sender;
    }

    std::string discovered(const Claim& claim) {
        const Sender& sender = post("/Discover", claim);
        EXPECT_EQ(sender.statuses(), "200 end");
        EXPECT_EQ(transfer().events, "10:89");
        std::string keys;
        for (const auto& [key, value] : sender.message()) keys += key + " ";
        return keys;
    }
};

TEST_F(Senders, AContactIsKnownByNameAndLearnsWhoseDeviceThisIs) {
    startDaemon(kSFOperationDiscoverableModeContactsOnly);
    EXPECT_EQ(discovered(honest("ada@example.com")),
              "ReceiverComputerName ReceiverMediaCapabilities ReceiverModelName ReceiverRecordData ");

    post("/Ask", honest("ada@example.com"));
    const Dictionary asked = transfer().resultsOf[2];
    EXPECT_EQ(asked.at("SenderCompositeName"), "Ada Byron");
    EXPECT_EQ(asked.at("SenderFirstName"), "Ada");
    EXPECT_EQ(asked.at("SenderEmail"), "ada@example.com");
    EXPECT_EQ(asked.at("VerifiableIdentity"), true);
    EXPECT_FALSE(asked.contains("AutoAccept"));
    const std::string senderID = *asked.find<std::string>("SenderID");
    daemon->run([&] { EXPECT_FALSE(SDStatusMonitor::sharedMonitor()->copyCertificateForRealName(senderID)); });
}

TEST_F(Senders, AStrangerWhoHasTakenAContactsNameIsMarked) {
    startDaemon();
    for (const auto& [name, shown] : {std::pair("ADA Byron ", "ADA Byron  (not a contact)"), {"Eve", "Eve"}}) {
        Dictionary body = askFor({"a.txt"});
        body["SenderComputerName"] = name;
        connect().write(message("/Ask", body));
        EXPECT_EQ(transfer().resultsOf[2].at("SenderCompositeName"), shown);
    }
}

TEST_F(Senders, InContactsOnlyModeAStrangerLearnsNothingAndIsNotOffered) {
    startDaemon(kSFOperationDiscoverableModeContactsOnly);
    discovered(honest("ada@example.com"));  // her identity is known from now on
    for (const Claim& stranger : strangers()) {
        EXPECT_EQ(discovered(stranger), "ReceiverMediaCapabilities ");
        EXPECT_EQ(post("/Ask", stranger).statuses(), "401 end");
        EXPECT_EQ(transfer().events, "10:89");
    }
}

TEST_F(Senders, OtherwiseAStrangerLearnsTheNameAndIsShownByHisComputers) {
    startDaemon();
    for (const Claim& stranger : strangers()) {
        EXPECT_EQ(discovered(stranger), "ReceiverComputerName ReceiverMediaCapabilities ");
        post("/Ask", stranger);
        EXPECT_EQ(transfer().resultsOf[2].at("SenderCompositeName"), "Desk");
        EXPECT_FALSE(transfer().resultsOf[2].contains("VerifiableIdentity"));
    }
}

TEST_F(Senders, ABlockedContactGets401AndRaisesNoQuestion) {
    phone.run([] {
        *ContactStore().save({.identifier = "3", .phoneNumbers = {"+15550100003"}}, ContactStore::Blocked::yes);
    });
    const Dictionary numberOnly{{"altQsID", "id-caller"}, {"ValidatedPhoneHashes", Array{hexHashOf("15550100003")}}};
    startDaemon();
    for (const Claim& blocked : {honest("mal@example.com"), Claim{identityOf("caller"), binary::encode(numberOnly)}})
        for (const auto path : {"/Discover", "/Ask"}) {
            EXPECT_EQ(post(path, blocked).statuses(), "401 end");
            EXPECT_EQ(transfer().events, "10:89");
        }
}

TEST_F(Senders, ARecordThatTakesLongToReadHoldsUpNoMainQueue) {
    startDaemon();
    leaveRecordsUnread();
    bool ran = false;
    daemon->run([&] { Program::current().mainQueue->after(1s, [&] { ran = true; }); });
    const Sender& eve = post("/Discover", honest("eve@example.com"));
    EXPECT_TRUE(ran);
    world.advance(10s);
    EXPECT_EQ(eve.statuses(), "200 end");
}

TEST_F(Senders, NoFloodOfStrangersTakesTheQuestionOfAContact) {
    startDaemon();
    const std::string ask = message("/Ask", askFor({"a.txt"}));
    const auto flood = [&](const std::string& name) {
        for (int number = 0; number < 70; ++number) {
            senderHost = name + std::to_string(number);
            if (Sender& sender = connect(); !sender.ended) sender.stream->write(toBytes(ask));
        }
        world.advance(1s);
    };
    flood("first");
    senderHost = "desk";
    const Sender& ada = post("/Ask", honest("ada@example.com"));
    const auto asked = transfers.back();
    flood("second");
    EXPECT_EQ(ada.statuses(), "");
    EXPECT_EQ(asked->events, "2");
}

TEST_F(Senders, OnlyTheUsersOwnDevicesAreAcceptedWithoutAsking) {
    startDaemon();
    const auto isAcceptedUnasked = [&](const Claim& claim) {
        post("/Ask", claim);
        EXPECT_EQ(transfer().events, "2");
        return transfer().resultsOf[2].get("AutoAccept", false);
    };
    EXPECT_TRUE(isAcceptedUnasked(honest("me@example.com")));
    EXPECT_EQ(transfer().resultsOf[2].at("SenderIsMe"), true);
    EXPECT_FALSE(isAcceptedUnasked({SigningIdentity::selfSigned("account.id-me@example.com", world.engine.wallTime()),
                                    credentialsOf("me@example.com").record}));

    phone.setPreference("AlwaysAutoAccept", true);
    EXPECT_TRUE(isAcceptedUnasked({}));
    phone.setPreference("DisableAutoAccept", true);
    EXPECT_FALSE(isAcceptedUnasked(honest("me@example.com")));
}

}  // namespace
