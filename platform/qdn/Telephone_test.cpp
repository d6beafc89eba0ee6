/*
 * Tests messages addressed to telephone numbers, between simulated phones that start with Wi-Fi
 * off. Each test changes facts of the phones or stops them, sends, and compares what arrives or is
 * reported. The last three turn on which phone holds a number that more than one has been given.
 */
#include <gtest/gtest.h>

#include "platform/qdn/Topics.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using enum TestCorrespondent::Event::Kind;
using Texts = std::vector<std::string>;

// The order of the members matters: topics and both phones must exist before ann and bob are built
// from them. addPhone() can run in the initialisers because the base classes are complete by then.
struct Telephone : testing::Test, TestNeighbourhood {
    // With neither an account nor a data network.
    TestDevice& addPhone(const std::string& name, const std::string& number) {
        TestDevice& phone = addDevice(name);
        phone.setFact(facts::wifi, false);
        phone.setFact(facts::simStatus, "ready");
        world.advance(1min);
        // With a minute before and after, two phones never get their numbers at the same moment,
        // even when added one right after the other.
        phone.setFact(facts::phoneNumber, number);
        world.advance(1min);
        return phone;
    }

    const Texts topics{std::string(qdn::telephoneTopic)};
    TestDevice &annsPhone = addPhone("Ann", "+1 555 0100"), &bobsPhone = addPhone("Bob", "+15550101");
    TestCorrespondent ann{annsPhone, topics}, bob{bobsPhone, topics};
};

TEST_F(Telephone, NamesTheSenderItselfStartsTheProgramAndKnowsOnlyNumbers) {
    // Neither wish is granted: Bob sees Ann's real number, without the spaces it was set with, and
    // no receipt comes.
    const Dictionary wishes{{QDNSendMessageOptionFromIDKey, "+19990000"},
                            {QDNSendMessageOptionWantsClientAcknowledgementKey, true}};
    // The first is Bob's number in another spelling, the second belongs to no phone here, and the
    // third names his phone but not by number.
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
    // The account goes while the message still waits for the network; it must be sent all the
    // same.
    annsPhone.setFact(facts::accountName, "");
    EXPECT_EQ(ann.take(report), Texts{});
    annsPhone.setFact(facts::airplaneMode, false);
    // "sent" does not mean delivered: Bob's SIM is still locked.
    EXPECT_EQ(ann.take(report), Texts{"sent"});

    world.advance(24h * 40);
    EXPECT_EQ(bob.take(message), Texts{});
    bobsPhone.setFact(facts::simStatus, "ready");
    EXPECT_EQ(bob.take(message), Texts{"hello"});
}

TEST_F(Telephone, ANumberMovesOnlyFromADeviceThatDoesNotRun) {
    // Bob's phone runs, so this claim to his number fails: what Eve sends is refused, and what is
    // sent to the number still reaches Bob.
    TestCorrespondent impostor(addPhone("Eve", "+15550101"), topics);
    ASSERT_TRUE(impostor.send("it's me", {"+15550100"}));
    ASSERT_TRUE(ann.send("first", {"+15550101"}));
    EXPECT_EQ(impostor.take(report), Texts{"refused"});
    EXPECT_EQ(bob.take(message), Texts{"first"});

    bobsPhone.stop();
    ASSERT_TRUE(ann.send("second", {"+15550101"}));
    TestCorrespondent successor(addPhone("New", "+15550101"), topics);
    successor.program.start();
    EXPECT_EQ(successor.take(message), Texts{"second"});
    // Eve's phone was given the number before the successor's, yet gets nothing by it.
    EXPECT_EQ(impostor.take(message).size() + ann.take(message).size(), 0u);

    successor.program.device.stop();
    bobsPhone.reboot();
    ASSERT_TRUE(ann.send("third", {"+15550101"}));
    EXPECT_EQ(bob.take(message), Texts{"third"});
}

TEST_F(Telephone, WhatWaitsForAForgottenPhoneGoesToTheNumbersNextHolder) {
    bobsPhone.stop();
    ASSERT_TRUE(ann.send("hello", {"+15550101"}));
    // The message has been accepted for Bob's phone before that is forgotten, so it must pass to a
    // phone that does not exist yet.
    EXPECT_EQ(ann.take(report), Texts{"sent"});
    forget(bobsPhone);
    TestCorrespondent successor(addPhone("New", "+15550101"), topics);
    successor.program.start();
    EXPECT_EQ(successor.take(message), Texts{"hello"});
}

TEST_F(Telephone, ARefusedClaimWaitsUntilTheHolderGivesTheNumberUp) {
    TestDevice& evesPhone = addPhone("Eve", "+15550101");
    TestCorrespondent claimant(evesPhone, topics);
    bobsPhone.stop();
    // A fact that has nothing to do with the number must not renew Eve's claim while Bob's phone
    // is down; otherwise "first" would not reach him after the reboot.
    evesPhone.setFact(facts::bluetooth, false);
    ASSERT_TRUE(ann.send("first", {"+15550101"}));
    bobsPhone.reboot();
    EXPECT_EQ(bob.take(message), Texts{"first"});

    // Once the number is given up, Eve's waiting claim succeeds without any change on her phone.
    bobsPhone.setFact(facts::phoneNumber, "");
    ASSERT_TRUE(ann.send("second", {"+15550101"}));
    EXPECT_EQ(claimant.take(message), Texts{"second"});

    bobsPhone.setFact(facts::phoneNumber, "+15550101");
    // Now the roles are reversed: Bob's claim came while Eve's phone ran, and her stopping alone
    // does not bring him the number.
    evesPhone.stop();
    ASSERT_TRUE(ann.send("third", {"+15550101"}));
    EXPECT_EQ(bob.take(message), Texts{});
    // A new date counts as a fresh claim even though the number is unchanged, and with Eve's phone
    // stopped it succeeds.
    bobsPhone.setFact(facts::phoneNumberDate, 1);  // set once more, to the same
    EXPECT_EQ(bob.take(message), Texts{"third"});
}

}  // namespace
