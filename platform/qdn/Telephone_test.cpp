#include <gtest/gtest.h>

#include "platform/ether/Client.h"
#include "platform/ether/CourierMessages.h"
#include "platform/ether/ProgramLine.h"
#include "platform/qdn/Topics.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/values/Binary.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using enum TestCorrespondent::Event::Kind;
using Texts = std::vector<std::string>;

struct Telephone : testing::Test, TestNeighbourhood {
    // With neither an account nor a data network.
    TestDevice& addPhone(const std::string& name, const std::string& number) {
        TestDevice& phone = addDevice(name);
        phone.setFact(facts::wifi, false);
        phone.setFact(facts::simStatus, "ready");
        world.advance(1min);
        phone.setFact(facts::phoneNumber, number);
        world.advance(1min);
        return phone;
    }

    const Texts topics{std::string(qdn::telephoneTopic)};
    TestDevice &annsPhone = addPhone("Ann", "+1 555 0100"), &bobsPhone = addPhone("Bob", "+15550101");
    TestCorrespondent ann{annsPhone, topics}, bob{bobsPhone, topics};
};

TEST_F(Telephone, NamesTheSenderItselfStartsTheProgramAndKnowsOnlyNumbers) {
    const Dictionary wishes{{QDNSendMessageOptionFromIDKey, "+19990000"},
                            {QDNSendMessageOptionWantsClientAcknowledgementKey, true}};
    for (const std::string& to : Texts{"+1 (555) 0101", "+15550199", TestCorrespondent::destinationOf(bobsPhone)})
        ASSERT_TRUE(ann.send("hello", {to}, wishes));
    EXPECT_EQ(ann.take(report), (Texts{"sent", "unknown destination", "unknown destination"}));
    ASSERT_EQ(bob.events().size(), 1u);
    EXPECT_EQ(bob.events().front().fromID, "+15550100");
    EXPECT_EQ(ann.take(receipt), Texts{});
}

TEST_F(Telephone, WaitsForBothSidesAndOutlastsASignOut) {
    annsPhone.setFact(facts::accountName, "ann@example.com");
    annsPhone.setFact(facts::airplaneMode, true);
    bobsPhone.setFact(facts::simStatus, "locked");
    ASSERT_TRUE(ann.send("hello", {"+15550101"}));
    annsPhone.setFact(facts::accountName, "");
    EXPECT_EQ(ann.take(report), Texts{});
    annsPhone.setFact(facts::airplaneMode, false);
    EXPECT_EQ(ann.take(report), Texts{"sent"});

    world.advance(24h * 40);
    EXPECT_EQ(bob.take(message), Texts{});
    bobsPhone.setFact(facts::simStatus, "ready");
    EXPECT_EQ(bob.take(message), Texts{"hello"});
}

TEST_F(Telephone, ANumberStaysWithItsHolderAndThenGoesToHisOtherPhoneAndNobodyElse) {
    TestDevice& evesPhone = addPhone("Eve", "+15550101");
    TestCorrespondent claimant(evesPhone, topics);
    ASSERT_TRUE(claimant.send("it's me", {"+15550100"}));
    EXPECT_EQ(claimant.take(report), Texts{"refused"});

    bobsPhone.stop();
    ASSERT_TRUE(ann.send("first", {"+15550101"}));
    for (const char* number : {"", "+15550101"}) evesPhone.setFact(facts::phoneNumber, number);
    ether.kill();
    world.advance(1min);
    EXPECT_EQ(claimant.take(message), Texts{});
    bobsPhone.reboot();
    EXPECT_EQ(bob.take(message), Texts{"first"});

    // Not even to one on his account, which may be stolen.
    TestDevice& newPhone = addPhone("New", "");
    TestCorrespondent successor(newPhone, topics);
    for (TestDevice* phone : {&bobsPhone, &newPhone}) phone->setFact(facts::accountName, "bob@example.com");
    newPhone.setFact(facts::phoneNumber, "+15550101");
    for (const char* account : {"bob@example.com", "bob2@example.com", "bob@example.com"}) {
        bobsPhone.setFact(facts::accountName, account);
        ASSERT_TRUE(ann.send(account, {"+15550101"}));
        EXPECT_EQ(bob.take(message), Texts{account});
        EXPECT_EQ(successor.take(message), Texts{});
    }

    bobsPhone.setFact(facts::phoneNumber, "");
    newPhone.setFact(facts::airplaneMode, true);
    for (const char* number : {"", "+15550101"}) evesPhone.setFact(facts::phoneNumber, number);
    ASSERT_TRUE(ann.send("second", {"+15550101"}));
    newPhone.setFact(facts::phoneNumber, "+15550102");
    ann.take(report);
    ASSERT_TRUE(ann.send("third", {"+15550101"}));
    EXPECT_EQ(ann.take(report), Texts{"unknown destination"}) << "a claim that was refused waits for nothing";
    bobsPhone.setFact(facts::phoneNumber, "+15550101");
    ASSERT_TRUE(ann.send("fourth", {"+15550101"}));
    EXPECT_EQ(bob.take(message), Texts{"fourth"});
    newPhone.setFact(facts::airplaneMode, false);
    EXPECT_EQ(successor.take(message), Texts{"second"});

    newPhone.setFact(facts::phoneNumber, "+15550101");
    bobsPhone.setFact(facts::accountName, "");  // as before one gives it away
    bobsPhone.stop();
    forget(bobsPhone);
    ASSERT_TRUE(ann.send("fifth", {"+15550101"}));
    EXPECT_EQ(successor.take(message), Texts{"fifth"});
}

TEST_F(Telephone, AStrangerGetsNeitherTheNumberOfAPhoneThatWasForgottenNorOneThatAnAccountHas) {
    TestDevice &evesPhone = addPhone("Eve", ""), &tablet = addDevice("Tablet", {.account = "bob@example.com"});
    TestCorrespondent eve(evesPhone, topics);
    evesPhone.setFact(facts::accountName, "eve@example.com");
    bobsPhone.setFact(facts::accountName, "bob@example.com");
    tablet.setFact(facts::accountPhones, Array{"+15550102"});
    const auto claimInVain = [&](const char* number) {
        for (const char* each : {"", number}) evesPhone.setFact(facts::phoneNumber, each);
        ann.take(report);
        ASSERT_TRUE(ann.send("secret", {number}));
        EXPECT_EQ(ann.take(report), Texts{"unknown destination"});
    };
    claimInVain("+15550102");
    for (TestDevice* device : {&bobsPhone, &tablet}) {
        device->stop();
        forget(*device);
    }
    ether.kill();
    world.advance(1min);
    claimInVain("+15550102");
    evesPhone.setFact(facts::accountPhones, Array{"+15550101"});
    claimInVain("+15550101");

    bobsPhone.reboot();
    ASSERT_TRUE(ann.send("to the same phone", {"+15550101"}));
    EXPECT_EQ(bob.take(message), Texts{"to the same phone"});
    bobsPhone.stop();
    forget(bobsPhone);
    TestDevice& newPhone = addPhone("New", "+15550101");
    TestCorrespondent successor(newPhone, topics);
    claimInVain("+15550101");
    newPhone.setFact(facts::accountPhones, Array{"+15550101"});
    newPhone.setFact(facts::accountName, "bob@example.com");
    ASSERT_TRUE(ann.send("to his next", {"+15550101"}));
    EXPECT_EQ(successor.take(message), Texts{"to his next"});
    newPhone.setFact(facts::phoneNumber, "");
    evesPhone.setFact(facts::wifi, true);
    ASSERT_TRUE(ann.send("given up", {"+15550101"}));
    EXPECT_EQ(eve.take(message), Texts{"given up"});
}

TEST_F(Telephone, NobodyPassesForAnotherBySpellingHisNumberOrAddressOtherwise) {
    annsPhone.setFact(facts::accountName, "ann@example.com");
    annsPhone.setFact(facts::wifi, true);
    TestCorrespondent anns(annsPhone);
    TestProgram& thing = world.addDevice("host").client();
    const auto& line = thing.keep(thing.run([&] {
        Program::current().publish<Ether>(ether.entrance());
        Program::current().publish<ether::ProgramLine>(
            ether::thingLine({.id = "Eve",
                              .account = "eve@example.com",
                              .addresses = {"eve@example.com", "ann@example.com"},
                              .phoneNumber = "+1 (555) 0101",
                              .simReady = true}));
        return std::make_shared<ether::Client>(ether::ServiceID::messages, Program::current().mainQueue,
                                               ether::Client::Handlers());
    }));
    world.settle();
    EXPECT_TRUE(line->connected());
    EXPECT_EQ(layout().find("Eve")->number, "");

    // From Ann's own address to itself would be from another device of hers.
    for (const char* from : {"eve@example.com", "ann@example.com", "ANN@example.com"})
        thing.run([&] {
            line->send(ether::messages::Submit{{.key = from,
                                                .fromAddress = from,
                                                .toAddress = "ann@example.com",
                                                .topic = TestCorrespondent::openTopic,
                                                .isDictionary = true},
                                               60,
                                               binary::encode(Dictionary{{"text", from}})});
        });
    EXPECT_EQ(anns.take(message).size(), 1u);
}

}  // namespace
