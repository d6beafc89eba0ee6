/*
 * Checks that group views end up alike however their letters travel, and that dates, ties and size
 * limits decide as intended. The first test tries random histories; the others each build a small
 * conflict by hand and compare members or names.
 */
#include "platform/chatter/GroupView.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace {

using enum IMItem::Type;
using Texts = std::vector<std::string>;

IMItem about(IMItem::Type type, const std::string& member) {
    return {.itemType = type, .association = {{"member", member}}};
}

// Four devices change a group and tell each other, while a letter may come in any order or late.
TEST(GroupView, WhoeverHasHeardTheSameAgreesInWhateverOrderItCame) {
    const Texts people{"ann", "bob", "carl", "dora", "eve", "fay"};
    for (unsigned seed = 1; seed <= 200; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 dice(seed);
        GroupView start;
        for (const char* member : {"ann", "bob", "carl"}) start.people.push_back({member});
        std::vector<GroupView> views(4, start), letters;
        // Dividing by three gives up to three changes the same time, so ties occur as well as
        // clear orders. The author doubles as the new name in case the change is a renaming.
        for (MessageTime now = 1; now < 40; ++now) {
            GroupView& view = views[dice() % views.size()];
            const std::string& author = people[dice() % people.size()];
            IMItem change = about(IMItem::Type(dice() % 5), people[dice() % people.size()]);
            change.text = author;
            view.follow(change, author, now / 3);
            letters.push_back(view);
            // About half of the time a device hears some letter early, perhaps an old one or its
            // own.
            if (dice() % 2) view.learn(letters[dice() % letters.size()]);
        }
        for (GroupView& view : views) {
            std::ranges::shuffle(letters, dice);
            for (const GroupView& letter : letters) view.learn(letter);
            // The first view has heard all letters by the time it is compared, as it is the first
            // to go through this loop.
            EXPECT_FALSE(view.learn(views[0])) << "there is nothing left to tell";
            Texts members = view.members(), ofFirst = views[0].members();
            // The order of people depends on who was heard of first, so the members are sorted
            // before they are compared.
            std::ranges::sort(members);
            std::ranges::sort(ofFirst);
            EXPECT_EQ(std::pair(members, view.name), std::pair(ofFirst, views[0].name));
        }
    }
}

TEST(GroupView, AChangeHoldsAlsoAfterOneOfAClockThatWasAhead) {
    GroupView view;
    view.follow(about(invitation, "eve"), "ann", 1'000'000);
    // The removal is dated 1000001 rather than 5, just after the invitation that it answers. The
    // renaming below works the same way.
    view.follow(about(removal, "eve"), "bob", 5);
    EXPECT_FALSE(view.has("eve"));
    view.follow({.itemType = renaming, .text = "Later"}, "ann", 1'000'000);
    view.follow({.itemType = renaming, .text = "Last"}, "bob", 5);
    EXPECT_EQ(view.name, "Last");
}

TEST(GroupView, AFormerAddressTooManyGoesAlsoWhereAnEarlierVersionHasStoredBoth) {
    IMDChat choir{.style = groupChatStyle, .lastAddressedHandle = "bob"};
    // One less than the limit, because bob, as the user's address, is counted on top. Adding rob
    // then makes the group one too large.
    while (choir.participants.size() < groupMembersMax - 1)
        choir.participants.push_back(std::to_string(choir.participants.size()));
    GroupView both = GroupView::of(choir);
    both.people.push_back({"rob"});
    // Since bob is not among the own addresses given here and his membership does not change, he
    // stays out of the participants. That is how enterAs recognizes him as the one to go.
    both.storeIn(choir, "rob", {"rob"});
    enterAs("rob", {"rob"}, choir, 1);
    const GroupView view = GroupView::of(choir);
    EXPECT_TRUE(view.has("rob") && !view.has("bob"));
    EXPECT_EQ(view.members().size(), groupMembersMax);
}

TEST(GroupView, WhatHasNoDateCountsOnlyForWhoeverHearsOfTheGroupFirst) {
    // Nobody here has a date. The view that has people ignores all of it, while the empty one
    // takes even the word that bob has gone.
    const GroupView earlier{{{"ann"}, {"bob", 0, true}, {"eve"}}, "Zoo"};
    GroupView view{{{"ann"}, {"bob"}}, "Lunch"}, fresh;
    EXPECT_FALSE(view.learn(earlier));
    EXPECT_EQ(view.members(), (Texts{"ann", "bob"}));
    EXPECT_EQ(view.name, "Lunch");
    EXPECT_TRUE(fresh.learn(earlier));
    EXPECT_EQ(fresh.members(), (Texts{"ann", "eve"}));
}

TEST(GroupView, OfTooManyWhoWereAddedAtOnceTheLastIsOutForAll) {
    GroupView ann, bob;
    for (std::size_t number = 1; number < groupMembersMax; ++number) ann.people.push_back({std::to_string(number)});
    bob = ann;
    // Each side is exactly full after its own invitation. Together they are one too many, and fay,
    // dated 2, is later than eve, dated 1.
    ann.follow(about(invitation, "eve"), "ann", 1);
    bob.follow(about(invitation, "fay"), "bob", 2);
    EXPECT_TRUE(ann.learn(bob) && bob.learn(ann));
    for (const GroupView* view : {&ann, &bob}) EXPECT_TRUE(view->has("eve") && !view->has("fay"));
    EXPECT_FALSE(ann.learn(bob));

    // Each removal of a stranger adds one who has gone. Beyond the limit the oldest of these are
    // dropped, and no member is.
    for (int number = 0; number < 1000; ++number) ann.follow(about(removal, "x" + std::to_string(number)), "ann", 3);
    EXPECT_EQ(ann.people.size(), GroupView::peopleMax);
    EXPECT_EQ(ann.members().size(), groupMembersMax);
}

}  // namespace
