// Who is in a group, and what it is called, whatever its members change at the same time.

#include <gtest/gtest.h>

#include <set>

#include "platform/chatter/sessions/Letter.h"
#include "platform/qdn/Topics.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/RadioFacts.h"
#include "tests/conversations/TestConversations.h"
#include "tests/neighbourhood/TestCorrespondent.h"

namespace {

// Ends in the chatLunch that the other requests use; this longer form is for lookups in the
// stores, for renaming and for deleting.
constexpr const char* lunch = "Quillet/43/chatLunch";
constexpr const char *carlsAddress = "carl@example.com", *evesAddress = "eve@example.com",
                     *dorasAddress = "dora@example.com", *faysAddress = "fay@example.com";

struct Groups : testing::Test, TestConversations {
    // Appends the empty chat ID, the identifier, the style and the account that all these requests
    // end with, so callers give just what comes before them. A refused request fails the test.
    void changeGroup(TestDevice& device, const std::string& request, Array leading = {}) {
        leading.insert(leading.end(), {Value(), "chatLunch", groupChatStyle, accountOf(device)});
        EXPECT_FALSE(app(device).request(request + ":identifier:style:account:", leading).error);
    }
    void add(TestDevice& device, const char* member) {
        changeGroup(device, "invitePersonInfo:withMessage:toChatID", {Dictionary{{"ID", member}}, {}});
    }
    void remove(TestDevice& device, const char* member) {
        changeGroup(device, "removePersonInfo:chatID", {Dictionary{{"ID", member}}});
    }
    void leave(TestDevice& device) { changeGroup(device, "leaveChatID"); }
    // Renaming takes the GUID instead of those four arguments. Its result is not checked, so it
    // can also be tried by somebody who has left.
    void rename(TestDevice& device, const char* name) { app(device).request("chat:updateDisplayName:", {lunch, name}); }

    // The body happens while these have no network, and know nothing of each other.
    void offline(std::initializer_list<TestDevice*> devices, const Task& body) {
        for (TestDevice* device : devices) device->setFact(facts::wifi, false);
        body();
        // The second lets the devices finish what they do without a network before it returns; the
        // minute afterwards is for the exchange of what both sides have missed.
        world.advance(1s);
        for (TestDevice* device : devices) device->setFact(facts::wifi, true);
        world.advance(1min);
    }

    // From a version whose groups have no dates.
    void upgrade(std::initializer_list<TestDevice*> devices) {
        for (TestDevice* device : devices) {
            // The device is stopped so that its daemon does not use the store while it is changed.
            // The version number is set back after the chat has been stored, and the restart then
            // finds the store as an earlier program would have left it.
            device->stop();
            IMDChat chat = chatOn(*device, lunch);
            chat.properties.erase("view");
            *Chatterstore(device->device).chats.storeChat(chat);
            *sql::Database::open(StoreFile::pathOn(device->device), {})->run("PRAGMA user_version = 3");
            device->reboot();
        }
    }

    void expectMembers(const std::vector<const TestDevice*>& devices) {
        const auto addressOf = [](const TestDevice* device) { return Facts(device->device).get(facts::accountName); };
        std::set<std::string> addresses;
        // Two devices of one person give one address, so Ann's pair counts once.
        for (const TestDevice* device : devices) addresses.insert(addressOf(device));
        for (const TestDevice* device : devices) {
            const IMDChat chat = chatOn(*device, lunch);
            std::set<std::string> members(chat.participants.begin(), chat.participants.end());
            // Participants leave out the device's own user, so he is put in before the comparison.
            // Every device listed must name exactly the people whose devices are listed, which
            // also shows that nobody too many is in.
            members.insert(addressOf(device));
            EXPECT_EQ(members, addresses) << "on " << device->name;
            EXPECT_FALSE(chat.hasLeft()) << device->name;
        }
    }

    // Dora gets no phone here; tests that need her make a device and steer it by hand as a
    // correspondent.
    TestDevice &carl = addPhone("Carl", carlsAddress), &eve = addPhone("Eve", evesAddress),
               &fay = addPhone("Fay", faysAddress);
};

TEST_F(Groups, AGroupIsRenamedGainsAndLosesMembers) {
    const Dictionary evesInfo{{"ID", evesAddress}};
    join(ann, "chatLunch", {bobsAddress, carlsAddress});
    say(ann, "chatLunch", "all");
    app(bob).request("chat:updateDisplayName:", {lunch, "Lunch"});
    EXPECT_EQ(app(bob).take("chat:displayNameUpdated:").size(), 1u);
    // The invitation carries a message of its own, "hi", which the members who were there before
    // get as well.
    changeGroup(bob, "invitePersonInfo:withMessage:toChatID", {evesInfo, archive(IMItem{.guid = "hi", .text = "hi"})});
    changeGroup(carl, "leaveChatID");
    say(eve, "chatLunch", "without Carl");
    // Carl has left by now, so this text is expected nowhere, not even on his own phone.
    say(carl, "chatLunch", "too late");
    // Eve came after the renaming, so she must have been told the name together with the group.
    EXPECT_EQ(chatOn(eve, lunch).displayName, "Lunch");
    // Ann's other device shows the two others, without Carl and without Ann herself.
    EXPECT_EQ(chatOn(annsOther, lunch).participants, (Texts{bobsAddress, evesAddress}));

    changeGroup(ann, "removePersonInfo:chatID", {evesInfo});
    changeGroup(ann, "invitePersonInfo:withMessage:toChatID", {Dictionary{{"ID", carlsAddress}}, {}});
    say(carl, "chatLunch", "back");
    // Eve keeps what she had and gets no "back", while Carl has lost nothing of what came before
    // he left and has nothing of the time between.
    EXPECT_TRUE(chatOn(eve, lunch).hasLeft());
    EXPECT_EQ(textsOn(eve), (Texts{"hi", "without Carl"}));
    EXPECT_EQ(textsOn(carl), (Texts{"all", "hi", "back"}));
    EXPECT_EQ(textsOn(bob), (Texts{"all", "hi", "without Carl", "back"}));
}

TEST_F(Groups, WhoChangesHisAddressGetsTheAnswersInHisGroups) {
    join(ann, "chatLunch", {bobsAddress, carlsAddress});
    say(ann, "chatLunch", "all");
    // Ann's phone starts locked and is opened after Carl has answered. So she has to learn Bob's
    // new address from a message that was waiting for her, while Carl learned it at once.
    ann.setFact(facts::lockState, facts::bagLocked);
    ann.reboot();
    bob.setFact(facts::accountName, "rob@example.com");
    say(bob, "chatLunch", "from my new address");
    say(carl, "chatLunch", "Carl's answer");
    ann.setFact(facts::lockState, facts::bagUnlocked);
    // Time to take in what was waiting, before her answer is addressed.
    world.advance(5s);
    say(ann, "chatLunch", "Ann's answer");
    EXPECT_EQ(textsOn(bob), (Texts{"all", "from my new address", "Carl's answer", "Ann's answer"}));
}

TEST_F(Groups, TheLastNameOfAGroupHoldsForAllHoweverLateTheOthersCome) {
    join(ann, "chatLunch", {bobsAddress});
    say(ann, "chatLunch", "1");
    world.advance(1s);
    bob.setFact(facts::wifi, false);
    // The pauses give the two names clearly different dates.
    world.advance(1s);
    app(ann).request("chat:updateDisplayName:", {lunch, "Earlier"});
    world.advance(1s);
    // Bob has not heard of "Earlier", which reaches him after he has chosen "Later". The date of
    // the renaming has to decide and not the order of arrival, or his phone would end up with
    // another name than Ann's.
    app(bob).request("chat:updateDisplayName:", {lunch, "Later"});
    bob.setFact(facts::wifi, true);
    world.advance(1min);
    for (const TestDevice* device : {&ann, &annsOther, &bob})
        EXPECT_EQ(chatOn(*device, lunch).displayName, "Later") << device->name;
}

TEST_F(Groups, AMemberWhoHasSignedOutIsLeftOutAndSilencesNoOther) {
    join(ann, "chatLunch", {bobsAddress, carlsAddress});
    say(ann, "chatLunch", "all");
    carl.setFact(facts::accountName, "");
    say(ann, "chatLunch", "but Carl");
    // The message counts as sent although one member could not be reached, and the chat remembers
    // whom it has left out.
    EXPECT_TRUE(stored(ann, "but Carl").isSent());
    EXPECT_EQ(textsIn(chatOn(ann, lunch).properties.at(chatPropertyLeftOut)), Texts{carlsAddress});

    // Removing him has to work although he cannot be told. Afterwards nobody is left out any more,
    // so the property goes too, as the last line checks.
    changeGroup(ann, "removePersonInfo:chatID", {Dictionary{{"ID", carlsAddress}}});
    say(bob, "chatLunch", "without Carl");
    say(ann, "chatLunch", "too");
    for (const TestDevice* device : {&annsOther, &bob})
        EXPECT_EQ(textsOn(*device), (Texts{"all", "but Carl", "without Carl", "too"}));
    // No item, neither a message nor a change, may have failed on account of Carl.
    for (const IMItem& item : itemsOn(ann)) EXPECT_EQ(item.error, SendError::none) << item.guid;
    EXPECT_FALSE(chatOn(ann, lunch).properties.contains(chatPropertyLeftOut));
}

TEST_F(Groups, AMemberWhosePhoneStaysOffForMonthsIsLeftOutAndSilencesNoOther) {
    join(ann, "chatLunch", {bobsAddress, carlsAddress});
    say(ann, "chatLunch", "all");
    carl.stop();
    changeLetters([&](const ether::Spool&, ether::Spool::Changes& changes) {
        ether::Letter letter{{.from = idOf(ann),
                              .to = idOf(carl),
                              .fromAddress = annsAddress,
                              .toAddress = carlsAddress,
                              .topic = std::string(qdn::quilletTopic)}};
        letter.uploaded = letter.isUnclaimed = true;
        // The months are replaced by a heap of unclaimed letters from Ann to Carl. The number of
        // letters so far is the key, so each key differs, and the loop ends at 4096.
        while (changes.added.size() < 4096) {
            letter.key = std::to_string(changes.added.size());
            changes.add(letter);
        }
    });
    world.advance(2s);
    say(ann, "chatLunch", "but Carl");
    EXPECT_TRUE(stored(ann, "but Carl").isSent());
    // The same outcome as for somebody who has signed out: the message is sent to the rest, and
    // his address is noted as left out.
    EXPECT_EQ(textsIn(chatOn(ann, lunch).properties.at(chatPropertyLeftOut)), Texts{carlsAddress});
    remove(ann, carlsAddress);
    say(bob, "chatLunch", "without Carl");
    for (const TestDevice* device : {&ann, &annsOther, &bob})
        EXPECT_EQ(textsOn(*device), (Texts{"all", "but Carl", "without Carl"}));
}

TEST_F(Groups, ANotificationTellsWhomAnAnswerInAGroupReaches) {
    join(ann, "chatOfThree", {bobsAddress, carlsAddress});
    say(ann, "chatOfThree", "hello");
    // Bob's own address is not in the subtitle, but the writer's is, since an answer goes to her
    // as well as to Carl.
    EXPECT_EQ(screenOf(bob).notifications()[0].get("subtitle", ""),
              formatText("with %s, %s", carlsAddress, annsAddress));
}

TEST_F(Groups, WhoLeavesWhileSomebodyIsAddedIsOutForHerToo) {
    join(ann, "chatLunch", {bobsAddress, carlsAddress});
    say(ann, "chatLunch", "all");
    // Ann invites Eve by a list on which Carl still stands, while he leaves without her knowing.
    // When the two meet, Eve must lose him as well, though she may have heard of him as a member
    // first.
    offline({&ann}, [&] {
        add(ann, evesAddress);
        leave(carl);
    });
    say(eve, "chatLunch", "Eve's");
    EXPECT_EQ(textsOn(carl), Texts{"all"});
    expectMembers({&ann, &annsOther, &bob, &eve});
}

TEST_F(Groups, TwoWhoAreAddedAtOnceHearOfEachOther) {
    join(ann, "chatLunch", {bobsAddress});
    say(ann, "chatLunch", "all");
    // Each adds somebody without knowing of the other's guest, so neither invitation can name all
    // four. The lists have to be joined, and not replaced by whichever comes last.
    offline({&ann, &bob}, [&] {
        add(ann, evesAddress);
        add(bob, faysAddress);
    });
    // One update is for Eve and one for Fay. Taking them also empties the list, so the later check
    // sees just what comes after.
    EXPECT_EQ(app(ann).take("groupParticipantsUpdatedForChat:").size(), 2u);
    say(eve, "chatLunch", "Eve's");
    // Eve was invited by Ann, who did not know of Fay then; that Fay gets this shows that Eve has
    // heard of her since.
    EXPECT_EQ(textsOn(fay), Texts{"Eve's"});
    EXPECT_TRUE(app(ann).take("groupParticipantsUpdatedForChat:").empty()) << "nothing has changed";
    expectMembers({&ann, &bob, &eve, &fay});
}

TEST_F(Groups, WhatSomebodyHasTypedBeforeHisRemovalArrivesAndBringsHimNotBack) {
    join(ann, "chatLunch", {bobsAddress, carlsAddress});
    say(ann, "chatLunch", "all");
    offline({&carl}, [&] {
        // Carl writes first and is removed second, so his message is older than the removal. It
        // belongs in the group when it comes in late, but as a sign that he is a member it is out
        // of date.
        say(carl, "chatLunch", "Carl's");
        remove(ann, carlsAddress);
    });
    say(bob, "chatLunch", "without him");
    EXPECT_EQ(textsOn(ann), (Texts{"all", "Carl's", "without him"}));
    EXPECT_EQ(textsOn(carl), (Texts{"all", "Carl's"}));
    EXPECT_TRUE(chatOn(carl, lunch).hasLeft());
    expectMembers({&ann, &annsOther, &bob});
}

TEST_F(Groups, WhoHasLeftIsShownNothingMoreAlsoOfThoseWhoDoNotKnowItYet) {
    join(ann, "chatLunch", {bobsAddress, carlsAddress});
    say(ann, "chatLunch", "all");
    offline({&ann}, [&] {
        leave(bob);
        // Ann's message has to be later than Bob's leaving, and she still has him on her list. It
        // may be addressed to him, so his own phone has to keep it from him, while Carl gets it as
        // usual.
        world.advance(1s);
        say(ann, "chatLunch", "later");
    });
    EXPECT_EQ(textsOn(carl), (Texts{"all", "later"}));
    EXPECT_EQ(textsOn(bob), Texts{"all"});
}

TEST_F(Groups, WhoeverCameLaterCanBringBackWhoHasLeft) {
    join(ann, "chatLunch", {bobsAddress, carlsAddress});
    say(ann, "chatLunch", "all");
    leave(bob);
    // Eve is added after Bob has left, so she was not there when he went. Her addition must still
    // count as newer than his leaving, on the phones that saw it too.
    add(ann, evesAddress);
    add(eve, bobsAddress);
    say(bob, "chatLunch", "back");
    EXPECT_EQ(textsOn(carl), (Texts{"all", "back"}));
    expectMembers({&ann, &bob, &carl, &eve});
}

TEST_F(Groups, WhoHasCorrectedHisAddressCanChangeTheGroup) {
    join(ann, "chatLunch", {bobsAddress});
    say(ann, "chatLunch", "all");
    bob.setFact(facts::accountName, "rob@example.com");
    // The first thing that comes from the new address is a change and not a message, and Ann has
    // to accept it from somebody whom her list has under another address.
    rename(bob, "Lunch");
    EXPECT_EQ(chatOn(ann, lunch).displayName, "Lunch");
    add(bob, evesAddress);
    // He removes his own former address, which must not put him out under the new one.
    remove(bob, bobsAddress);
    EXPECT_EQ(chatOn(ann, lunch).participants, (Texts{"rob@example.com", evesAddress}));
    say(ann, "chatLunch", "hello");
    for (const TestDevice* device : {&bob, &eve}) EXPECT_EQ(textsOn(*device).back(), "hello");

    // Back to the address that was removed a moment ago: what he writes from it must bring it in
    // again, and the answer must reach him there.
    bob.setFact(facts::accountName, bobsAddress);
    say(bob, "chatLunch", "under the former one again");
    say(ann, "chatLunch", "welcome");
    for (const TestDevice* device : {&bob, &eve}) EXPECT_EQ(textsOn(*device).back(), "welcome");
}

TEST_F(Groups, WhoCorrectsHisAddressStaysInAFullGroupToo) {
    Texts choir{bobsAddress, carlsAddress};
    while (choir.size() < groupMembersMax - 1) choir.push_back(formatText("%d@example.com", choir.size()));
    join(ann, "chatLunch", choir);
    say(ann, "chatLunch", "all");
    // Two new addresses and then the first one again. In a full group there is no room for one
    // more, so each has to take the place of the one before, which the unchanged number of
    // participants shows.
    for (const char* address : {"rbo@example.com", "rob@example.com", bobsAddress}) {
        bob.setFact(facts::accountName, address);
        say(bob, "chatLunch", formatText("now %s", address));
        say(carl, "chatLunch", formatText("welcome %s", address));
        for (const TestDevice* device : {&ann, &annsOther, &bob, &carl}) {
            EXPECT_EQ(textsOn(*device).back(), formatText("welcome %s", address)) << device->name;
            EXPECT_EQ(chatOn(*device, lunch).participants.size(), groupMembersMax - 1) << device->name;
        }
    }
}

TEST_F(Groups, OnlyItsAuthorAndTheReadersOtherDevicesHearThatAMessageWasRead) {
    TestCorrespondent dora(addDevice("Dora", {.account = dorasAddress}), {std::string(qdn::quilletTopic)});
    join(bob, "chatLunch", {annsAddress, dorasAddress});
    say(bob, "chatLunch", "hello");
    // Dora takes the message itself out first, so that anything she finds later could only be the
    // word that it was read.
    dora.take(TestCorrespondent::Event::Kind::message);
    app(ann).request("markReadForMessageGUID:", {"hello"});
    // Ann's other device and Bob as the author learn the time of reading.
    for (const TestDevice* device : {&annsOther, &bob}) EXPECT_NE(stored(*device, "hello").timeRead, 0) << device->name;
    EXPECT_TRUE(dora.take(TestCorrespondent::Event::Kind::message).empty());
}

TEST_F(Groups, WhoHasLeftAndDeletedTheChatIsOutUntilSomebodyAddsHim) {
    // Asks the running daemon how many chats it lists, which tells a deleted chat from one that is
    // merely empty.
    const auto listed = [&] { return inDaemon(bob, [](IMDaemon& daemon) { return daemon.hub.chats.chats().size(); }); };
    join(ann, "chatLunch", {bobsAddress, carlsAddress});
    say(ann, "chatLunch", "all");
    offline({&ann}, [&] {
        leave(bob);
        // Leaving alone keeps the chat in the list; it takes the deletion below to make it go.
        EXPECT_EQ(listed(), 1u);
        app(bob).request("removeChat:", {lunch});
        world.advance(1s);
        // Ann does not know yet that he has gone, so she still writes to him. This must not bring
        // the deleted chat back to his list.
        say(ann, "chatLunch", "later");
    });
    EXPECT_EQ(textsOn(bob), Texts{});
    EXPECT_EQ(listed(), 0u);
    expectMembers({&ann, &annsOther, &carl});
    // A real addition does bring it back, and with the right members, although he had deleted
    // everything about the group.
    add(ann, bobsAddress);
    EXPECT_EQ(listed(), 1u);
    expectMembers({&ann, &annsOther, &bob, &carl});
}

TEST_F(Groups, WhoLeavesAndDeletesTheChatWithoutANetworkIsOutForAllLater) {
    join(bob, "chatLunch", {annsAddress, carlsAddress});
    say(bob, "chatLunch", "all");
    offline({&ann}, [&] {
        // The leaving cannot go out before the chat is deleted, so the word of it has to outlive
        // the chat and reach the others once the network is back.
        leave(ann);
        app(ann).request("removeChat:", {lunch});
    });
    expectMembers({&bob, &carl});
    say(bob, "chatLunch", "later");
    // Her other device was online all the time and has to drop the chat as well, and "later" must
    // not start it anew on either.
    for (const TestDevice* device : {&ann, &annsOther}) EXPECT_EQ(textsOn(*device), Texts{}) << device->name;
}

TEST_F(Groups, WhatAnotherPersonWritesOnHerFormerDeviceReachesHerToo) {
    join(ann, "chatLunch", {bobsAddress, carlsAddress});
    say(ann, "chatLunch", "all");
    // The device was Ann's and now belongs to Bob. Her phone must take what it sends as a message
    // of his, and Bob's own phone must show what he has written there.
    annsOther.setFact(facts::accountName, bobsAddress);
    say(annsOther, "chatLunch", "from Ann's old one");
    for (const TestDevice* device : {&ann, &bob, &carl})
        EXPECT_EQ(textsOn(*device), (Texts{"all", "from Ann's old one"})) << device->name;
}

TEST_F(Groups, TheNameThatSomebodyGaveAfterHeHadLeftIsGoneOnceHeIsBack) {
    join(ann, "chatLunch", {bobsAddress});
    rename(ann, "Lunch");
    leave(bob);
    // Bob has left, so his renaming stays with him. It is later than Ann's, so the dates alone
    // would let it win when he comes back; the group's name has to replace it all the same.
    rename(bob, "Former friends");
    EXPECT_EQ(chatOn(ann, lunch).displayName, "Lunch");
    add(ann, bobsAddress);
    EXPECT_EQ(chatOn(bob, lunch).displayName, "Lunch");
    expectMembers({&ann, &bob});
}

TEST_F(Groups, AnEarlierVersionsProgramTakesPartAndBringsNobodyBack) {
    TestDevice& dorasPhone = addDevice("Dora", {.account = dorasAddress});
    TestCorrespondent dora(dorasPhone, {std::string(qdn::quilletTopic)});
    join(ann, "chatLunch", {bobsAddress, carlsAddress, evesAddress, dorasAddress});
    say(ann, "chatLunch", "all");
    // Eve's removal comes before the upgrade, which takes the dates from the phones. They must
    // still know that she has gone when an old list names her.
    remove(ann, evesAddress);
    eve.stop();  // she could tell that she has gone
    upgrade({&ann, &annsOther, &bob, &carl});
    dora.take(TestCorrespondent::Event::Kind::message);
    // Writes as the earlier program does: each letter holds a plain list of members without dates,
    // and the item gets the time at which it is posted.
    const auto post = [&](IMItem item, const Texts& members) {
        item.time = nanoseconds(world.engine.wallTime());
        const Letter letter{Letter::Kind::item, item.encode(), Letter::Group{"chatLunch", "id", "", members}};
        ASSERT_TRUE(dora.program.run([&] {
            return dora.service().sendMessage(recordFields::encode(letter), {annsAddress, bobsAddress, carlsAddress},
                                              0);
        }));
        world.advance(1s);
    };
    // This list still names Eve, although she was removed. It must not bring her back.
    post({.guid = "hello", .text = "hello"}, {annsAddress, bobsAddress, carlsAddress, evesAddress, dorasAddress});
    // This one leaves out Bob and Carl, and that must not put them out, as a list is no removal.
    // Carl goes by the next item, which names him.
    post({.guid = "name", .itemType = IMItem::Type::renaming, .text = "Lunch"}, {annsAddress, dorasAddress});
    post({.guid = "Carl", .itemType = IMItem::Type::removal, .association = {{"member", carlsAddress}}},
         {annsAddress, bobsAddress, dorasAddress});
    EXPECT_TRUE(chatOn(carl, lunch).hasLeft());
    for (const TestDevice* device : {&ann, &annsOther, &bob}) {
        const IMDChat chat = chatOn(*device, lunch);
        EXPECT_EQ(chat.displayName, "Lunch");
        // Of Ann, Bob and Dora each phone shows the two others. Three would mean that Eve or Carl
        // was back, one that Bob or Ann had been lost through a short list.
        EXPECT_EQ(chat.participants.size(), 2u) << device->name;
        EXPECT_TRUE(chat.hasParticipant(dorasAddress));
    }
    // Her messages were taken before she began to post, so this covers all that the upgraded
    // phones have sent since.
    EXPECT_TRUE(dora.take(TestCorrespondent::Event::Kind::message).empty()) << "she would not understand it";

    dorasPhone.setFact(facts::accountName, "theodora@example.com");
    // The list has her new address in place of the old one, and the phones are to take it over
    // from the letter.
    post({.guid = "new", .text = "from my new address"}, {annsAddress, bobsAddress, "theodora@example.com"});
    for (const TestDevice* device : {&ann, &annsOther, &bob})
        EXPECT_TRUE(chatOn(*device, lunch).hasParticipant("theodora@example.com")) << device->name;
}

TEST_F(Groups, AfterAnUpgradeNobodyComesBackOrGoesAndTheNameStays) {
    join(ann, "chatLunch", {bobsAddress, carlsAddress, evesAddress});
    say(ann, "chatLunch", "all");
    rename(ann, "Zoo");
    // Fay has been in and out once before, so the phones hold an older removal of hers when she is
    // added again below.
    add(ann, faysAddress);
    remove(ann, faysAddress);
    offline({&carl}, [&] {
        // Carl misses all three changes: he still has Eve, has no Fay, and knows the group as
        // "Zoo".
        remove(ann, evesAddress);
        add(ann, faysAddress);
        rename(bob, "Lunch");
        world.advance(1s);
        // Written by his outdated list and sent after the upgrade has taken away the dates by
        // which that could be told. It must undo nothing: Eve stays out, Fay stays in, and "Lunch"
        // stays the name.
        say(carl, "chatLunch", "Carl's");
        upgrade({&ann, &annsOther, &bob, &carl, &eve, &fay});
    });
    expectMembers({&ann, &annsOther, &bob, &carl, &fay});
    for (const TestDevice* device : {&ann, &annsOther, &bob, &carl, &fay})
        EXPECT_EQ(chatOn(*device, lunch).displayName, "Lunch") << device->name;
    EXPECT_TRUE(chatOn(eve, lunch).hasLeft());
    // Carl's list still named Eve when he wrote, yet his message must not show up on her phone.
    EXPECT_EQ(textsOn(eve), Texts{"all"});
}

}  // namespace
