/*
 * Tests shared albums from the request on one person's device, through the service in etherd, to
 * what other devices then show. Most tests act through the devices' own requests and compare what
 * each finds, what it publishes and how many files the service stores. Some go round a device's
 * engine, with a direct connection or an announcement made by hand, to show that the service or
 * the receiving device checks for itself. Others take away disk space, Wi-Fi or a running program,
 * and then look at what still waits and what arrives once it is back.
 */
#include <gtest/gtest.h>

#include <set>

#include "etherd/albums/Visit.h"
#include "platform/contacts/ContactStore.h"
#include "platform/glimvar/Errand.h"
#include "platform/glimvar/MSAlbumConveyDaemon.h"
#include "platform/queues/FreeSpace.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/urls/Urls.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/photos/PhotoWorld.h"

using namespace glimvar;

namespace {

// Each test starts with an album that Ann has shared and one photo of hers in it, which is one
// stored file. The counts in the tests build on that.
struct Albums : testing::Test, PhotoWorld {
    // Past the device's own engine. A new account signs in right after the question.
    ether::albums::Answer askService(PhotoDevice& from, std::optional<Deed> deed, const std::string& newAccount = {}) {
        return from.app.run([&] {
            ether::albums::Answer answer;
            const Semaphore answered;
            // The handlers run on a queue of their own, because this body blocks on the semaphore.
            // They may write to the local answer, since the body does not return before the second
            // signal.
            const auto line =
                std::make_shared<ether::Client>(ether::ServiceID::albums, Program::current().makeQueue("asker"),
                                                ether::Client::Handlers{[answered] { answered.signal(); },
                                                                        [&answer, answered](const ether::Frame& frame) {
                                                                            answer = *frame.as<ether::albums::Answer>();
                                                                            answered.signal();
                                                                        }});
            // The same semaphore serves twice: first for the connection, then for the answer.
            answered.wait();
            const std::string personID = newAccount.empty() ? signedInPersonID() : newAccount;
            line->send(ether::albums::Request{.realm = Realm::albums, .personID = personID, .deed = deed});
            // Set after sending, so that the request is under way before the news of the sign-in.
            if (!newAccount.empty()) *Facts().set(facts::accountName, newAccount);
            answered.wait();
            return answer;
        });
    }
    std::size_t storedFiles() const {
        return std::distance(std::filesystem::directory_iterator(ether.stateFolder / "files"), {});
    }

    // The order matters: the photo and the dictionary both need the album's GUID.
    const std::string album = shareAlbum(), photo = ann.addPhoto(album);
    const Dictionary inAlbum{{kMSGAAlbumGUIDKey, album}};
};

// First Bob is a mere subscriber, then a contributor. The service's file count shows that a
// refused photo leaves nothing there.
TEST_F(Albums, EachMayDoOnlyWhatIsHis) {
    EXPECT_EQ(bob.refusalOf(bob.addPhoto(album)), "only the album's owner adds photos");
    EXPECT_EQ(storedFiles(), 1u);
    EXPECT_EQ(bob.refusalOf(bob.invite(album, "eve@example.com")), "only the album's owner invites");
    *bob.ask(kMSGAModelDeleteAssetCollectionWithGUIDFn, {{kMSGAAssetCollectionGUIDKey, photo}});
    *bob.ask(kMSGAModelDeleteAlbumWithGUIDFn, inAlbum);
    const Dictionary on{{kMSGAAlbumGUIDKey, album}, {kMSGAEnabledKey, true}};
    EXPECT_FALSE(bob.ask(kMSGAModelSetMultipleContributorsEnabledFn, on));
    // The deletions were accepted on Bob's device and refused later, so his items are still there
    // and carry the error. The change of a setting, by contrast, failed at once.
    EXPECT_TRUE(ann.find(photo) && bob.find(photo)->error && bob.find(album)->error);

    EXPECT_TRUE(ann.ask(kMSGAModelSetMultipleContributorsEnabledFn, on));
    const std::string his = bob.addPhoto(album), remark = bob.comment(his);
    EXPECT_EQ(annsTablet.published(Realm::albums), bob.published(Realm::albums));
    EXPECT_EQ(*ann.ask(kMSGAModelIsAssetCollectionMarkedAsViewedFn, {{kMSGAAssetCollectionGUIDKey, his}}), Value(true));
    // Remembered before the deletion, as the item that names the file is gone afterwards.
    const Path copy = ann.find(his)->assets[0].path;
    *ann.ask(kMSGAModelDeleteAssetCollectionWithGUIDFn, {{kMSGAAssetCollectionGUIDKey, his}});
    EXPECT_FALSE(bob.find(his) || bob.find(remark) || exists(copy));
    EXPECT_EQ(bob.library().size(), 2u);

    *ann.ask(kMSGAModelDeleteAlbumWithGUIDFn, inAlbum);
    // Neither number can be negative, so a sum of 0 means that both are 0.
    EXPECT_EQ(bob.published(Realm::albums).size() + storedFiles(), 0u);
}

// "Été" is valid UTF-8 beyond ASCII, while the byte ff occurs in no valid UTF-8 text. The names of
// albums and the texts of comments are both checked.
TEST(AlbumItem, HasOnlyTextsThatArriveAsTheyWere) {
    EXPECT_TRUE((Item{.kind = Item::Kind::album, .GUID = "a", .name = "Été"}.checkBounds()));
    EXPECT_FALSE((Item{.kind = Item::Kind::album, .GUID = "a", .name = "\xff"}.checkBounds()));
    EXPECT_FALSE((Item{.kind = Item::Kind::comment, .GUID = "a", .text = "\xff"}.checkBounds()));
}

TEST_F(Albums, AStrangerGetsAndChangesNothing) {
    PhotoDevice eve(*this, "Eve", "eve@example.com");
    // Bob's copy of the real photo, with its assets. Eve thus knows the right GUIDs and files, and
    // what stops her is not a lack of them.
    const Item theirs = *bob.find(photo);
    const auto before = ann.published(Realm::albums);
    using enum Deed::Verb;
    for (const Deed& deed : std::vector<Deed>{{accept, {.GUID = album}},
                                              {Deed::Verb::remove, {.GUID = photo}},
                                              {Deed::Verb::remove, {.GUID = album}},
                                              {leave, {.GUID = album}},
                                              {Deed::Verb::rename, {.GUID = album, .name = "Mine"}},
                                              {add, theirs},
                                              {add, {Item::Kind::comment, "new", album, photo, "", "", "", "Hello"}}})
        EXPECT_EQ(askService(eve, deed).objects.size(), 0u);

    // A photo of her own with their file, whose deletion would take that away.
    const Item hers{
        .kind = Item::Kind::collection, .GUID = "hers", .albumGUID = eve.createAlbum(), .assets = theirs.assets};
    // The album is her own, so only the foreign file can be the reason for this refusal.
    EXPECT_EQ(askService(eve, Deed{add, hers}).error.code, posix::notPermitted);
    EXPECT_EQ(ann.published(Realm::albums), before);
    EXPECT_EQ(storedFiles(), 1u);
}

// The request names Ann while the service still knows the device as Bob's. It has to wait for the
// sign-in and then get all of Ann's objects, not an error. It carries no deed, so it only reads.
TEST_F(Albums, ARequestThatOvertakesTheNewsOfASignInIsAnsweredAfterIt) {
    const ether::albums::Answer answer = askService(bob, {}, "ann@example.com");
    EXPECT_EQ(answer.error.text, "");
    EXPECT_EQ(answer.objects.size(), ann.published(Realm::albums).size());
}

TEST_F(Albums, ATokenAdmitsOneAccountAndIsStoredNowhere) {
    PhotoDevice eve(*this, "Eve", "eve@example.com"), kim(*this, "Kim", "kim@example.com");
    const std::string token = "a-token-that-nobody-guesses";
    // None of the devices here has this address, so the token alone can admit somebody.
    ann.invite(album, "old-address@example.com", token);
    EXPECT_FALSE(eve.ask(kMSGAModelAcceptInvitationWithTokenFn, {{kMSGAInvitationTokenKey, "a guess"}}));
    EXPECT_TRUE(kim.ask(kMSGAModelAcceptInvitationWithTokenFn, {{kMSGAInvitationTokenKey, token}}));
    // The token is right, but Kim has used it already.
    EXPECT_FALSE(eve.ask(kMSGAModelAcceptInvitationWithTokenFn, {{kMSGAInvitationTokenKey, token}}));
    EXPECT_TRUE(kim.find(photo) && !eve.find(album));
    // The walk also yields folders; what cannot be read as a file counts as empty. The token is
    // long enough not to turn up by chance.
    for (const Path& file : std::filesystem::recursive_directory_iterator(world.folder()))
        EXPECT_EQ(asText(readFile(file).valueOr({})).find(token), std::string::npos) << file;
}

// Goes through each way to answer an invitation: by its GUID, by the album's or by its token.
TEST_F(Albums, AnInvitationShowsNothingOfTheAlbumAndEndsAsTheGuestSays) {
    struct Case {
        const char *request, *key;
        bool joins;
    };
    // Joining comes last. The other answers leave Bob with nothing, and the next round's counts
    // start from there.
    const Case cases[] = {
        {kMSGAModelRejectInvitationWithGUIDFn, kMSGAInvitationGUIDKey, false},
        {kMSGAModelMarkAsSpamInvitationWithGUIDFn, kMSGAInvitationGUIDKey, false},
        {kMSGAModelMarkAsSpamAlbumWithGUIDFn, kMSGAAlbumGUIDKey, false},
        {kMSGAModelMarkAsSpamInvitationWithTokenFn, kMSGAInvitationTokenKey, false},
        {kMSGAModelAcceptInvitationWithGUIDFn, kMSGAInvitationGUIDKey, true},
    };
    *bob.ask(kMSGAModelUnsubscribeFromAlbumWithGUIDFn, inAlbum);
    for (const Case& c : cases) {
        SCOPED_TRACE(c.request);
        const std::string entry = ann.invite(album, "bob@example.com", "token");
        EXPECT_EQ(textsIn(*bob.ask(kMSGAModelInvitationGUIDsFn)), std::vector{entry});
        // The photo is not among these: Bob goes from 0 items to 2 when invited, back to 0 when he
        // declines, and to 3 when he accepts.
        EXPECT_EQ(bob.published(Realm::albums).size(), 2u);
        const Dictionary names{
            {kMSGAInvitationGUIDKey, entry}, {kMSGAAlbumGUIDKey, album}, {kMSGAInvitationTokenKey, "token"}};
        *bob.ask(c.request, {{c.key, names.at(c.key)}});
        EXPECT_EQ(bob.published(Realm::albums).size(), c.joins ? 3u : 0u);
        // A declined invitation disappears on Ann's side too.
        EXPECT_EQ(ann.find(entry).has_value(), c.joins);
    }
}

TEST_F(Albums, AnInvitationAppearsAlsoWhenItsAddressBecomesTheAccountsLater) {
    const std::string other = ann.createAlbum();
    const std::string entry = ann.invite(other, "+4915112345");
    // Something newer than the invitation, so that Bob's device has moved past it before the
    // number becomes his.
    ann.addPhoto(album);
    ASSERT_TRUE(bob.find(album) && !bob.find(other));
    const auto invitations = [&](const Array& phones) {
        bob.device.setFact(facts::accountPhones, phones);
        *bob.ask(kMSGAModelRefreshContentOfAlbumWithGUIDFn);
        return textsIn(*bob.ask(kMSGAModelInvitationGUIDsFn));
    };
    EXPECT_EQ(invitations({"+4915112345"}), std::vector{entry});
    // Once the number is no longer his, the invitation goes again, while the album he had joined
    // by other means keeps its photo.
    EXPECT_EQ(invitations({}), std::vector<std::string>{});
    EXPECT_TRUE(bob.find(photo));
}

// The contact spells the address with a capital letter, unlike the account, and the block must
// still match. It affects what comes while it is in force: the earlier invitation stays.
TEST_F(Albums, ABlockedPersonsInvitationIsRefusedWhenItComes) {
    const auto block = [&](ContactStore::Blocked blocked) {
        *ContactStore(bob.device.device).save({.identifier = "ann", .emailAddresses = {"Ann@example.com"}}, blocked);
    };
    *bob.ask(kMSGAModelUnsubscribeFromAlbumWithGUIDFn, inAlbum);
    const std::string earlier = ann.createAlbum();
    ann.invite(earlier, "bob@example.com");
    block(ContactStore::Blocked::yes);
    const std::string refused = ann.invite(album, "bob@example.com");
    EXPECT_EQ(textsIn(*bob.ask(kMSGAModelAlbumGUIDsFn)), std::vector{earlier});
    // The refusal also removes the entry on Ann's device.
    EXPECT_FALSE(ann.find(refused));

    // Lifting the block does not bring the refused invitation back, so Ann sends another. With the
    // earlier one that makes two.
    block(ContactStore::Blocked::no);
    ann.invite(album, "bob@example.com");
    for (const char* list : {kMSGAModelInvitationGUIDsFn, kMSGAModelAlbumGUIDsFn})
        EXPECT_EQ(textsIn(*bob.ask(list)).size(), 2u) << list;
}

TEST_F(Albums, CommentsAndOpenInvitationsAreBoundedAndCommentsGoWithTheirPhoto) {
    // Works on the service's records directly, in a folder apart from etherd's, so that more than
    // a thousand deeds need not pass through the devices.
    ann.app.run([&] {
        using etherd::albums::Records;
        Records records = *Records::open({Device::current(), world.folder() / "service"}, "epoch");
        const etherd::albums::Asker asker({.id = "device", .account = "ann", .addresses = {"ann@example.com"}});
        // Each deed is a visit and a transaction of its own. The result is the error's text, which
        // is empty on success.
        const auto perform = [&](Deed::Verb verb, const Item& object) {
            etherd::albums::Visit visit(records, asker, Realm::albums, Date());
            return records.transaction([&] { return visit.perform({verb, object}, 0, {}); }).error().text;
        };
        perform(Deed::Verb::add, {.kind = Item::Kind::album, .GUID = "album", .name = "Trip"});
        *records.put({{.kind = Item::Kind::collection, .GUID = "photo"}, "album", asker.account});
        Item remark{.kind = Item::Kind::comment, .albumGUID = "album", .assetCollectionGUID = "photo", .text = "Nice!"};
        // Number 1,000 is the last that is taken; 1,001 is refused.
        for (int number = 1; number <= 1001; ++number) {
            remark.GUID = "remark-" + std::to_string(number);
            EXPECT_EQ(perform(Deed::Verb::add, remark), number <= 1000 ? "" : "a photo has at most 1,000 comments");
        }
        // Each invitation is for another album, so the limit of 100 counts one person's
        // invitations to one address across albums.
        for (int number = 1; number <= 101; ++number) {
            const std::string GUID = "album-" + std::to_string(number);
            perform(Deed::Verb::add, {.kind = Item::Kind::album, .GUID = GUID, .name = "Spam"});
            const Item entry{
                .kind = Item::Kind::access, .GUID = "to-" + GUID, .albumGUID = GUID, .address = "bob@example.com"};
            EXPECT_EQ(perform(Deed::Verb::add, entry),
                      number <= 100 ? "" : "that address has 100 invitations from you already");
        }
        perform(Deed::Verb::remove, {.GUID = "photo"});
        EXPECT_EQ(*records.countCommentsOn("photo"), 0u);
        // The deleted comment no longer counts, but its record remains, marked as deleted.
        EXPECT_TRUE((*records.find("remark-1000"))->isDeleted);
    });
}

TEST_F(Albums, AFileWithoutRoomHoldsUpNoSmallerOne) {
    // Room for 50 bytes: the film made below has 100 and does not fit, the small photo does. Both
    // sides hold the same object, so a later change of its space reaches a program that is already
    // running.
    const auto disk = std::make_shared<DiskTrouble>(DiskTrouble{50});
    bob.device.publishInEachProgram<DiskTrouble>(disk);
    world.advance(1min);  // its next life has that disk
    const Item film = ann.newPhoto();
    *replaceFile(film.assets[0].path, Bytes(100));
    *ann.ask(kMSGAModelAddAssetCollectionsFn,
             {{kMSGAAlbumGUIDKey, album}, {kMSGAAssetCollectionsKey, Array{Value(recordFields::encode(film))}}});
    const std::string small = ann.addPhoto(album);
    const auto has = [&](const std::string& GUID) { return !bob.find(GUID)->assets[0].path.empty(); };
    EXPECT_TRUE(has(small) && !has(film.GUID));
    const auto waiting = bob.withClient([](Client& client) { return client.model(Realm::albums).downloadsSetAside(); });
    ASSERT_EQ(waiting.size(), 1u);
    EXPECT_EQ(waiting[0].assetCollectionGUID, film.GUID);

    // Exactly the film's size is enough. Nobody asks again; the device itself must try once more
    // within the 25 hours.
    disk->space = 100;
    world.advance(25h);
    EXPECT_TRUE(has(film.GUID));
}

TEST_F(Albums, AFileThatTheNeighbourhoodCannotReadHoldsUpNoOther) {
    const auto files = [&] {
        std::set<Path> names;
        for (const Path& file : std::filesystem::directory_iterator(ether.stateFolder / "files")) names.insert(file);
        return names;
    };
    // What is in the folder later but not in this set is the odd photo's file.
    const std::set<Path> before = files();
    // Bob must not fetch the photo before its file is spoilt.
    cut(bob.device);
    const std::string odd = ann.addPhoto(album);
    // A folder now has the file's name, so the entry exists but cannot be read as a file.
    for (const Path& file : files())
        if (!before.contains(file)) std::filesystem::remove(file), std::filesystem::create_directory(file);
    joinAll();
    const std::string next = ann.addPhoto(album);
    world.advance(1min);
    EXPECT_TRUE(bob.find(odd)->assets[0].path.empty() && !bob.find(next)->assets[0].path.empty());
    // Bob's own comment on that very photo still gets out: the failed download does not hold up
    // what he sends.
    EXPECT_TRUE(bob.find(bob.comment(odd))->isPublished);
}

TEST_F(Albums, APhotoForWhichTheNeighbourhoodHasNoRoomHoldsUpOnlyWhatBuildsOnIt) {
    const auto disk = std::make_shared<DiskTrouble>(DiskTrouble{50});
    // Published inside the running etherd, so here it is the service that lacks room, not a
    // device.
    ether.inside([&](auto&) { Program::current().publish<DiskTrouble>(disk); });
    const auto addFilm = [&] {
        const Item film = ann.newPhoto();
        *replaceFile(film.assets[0].path, Bytes(100));
        *ann.ask(kMSGAModelAddAssetCollectionsFn,
                 {{kMSGAAlbumGUIDKey, album}, {kMSGAAssetCollectionsKey, Array{Value(recordFields::encode(film))}}});
        return film.GUID;
    };
    const auto waiting = [&] {
        return ann.withClient(
            [&](Client& client) { return client.model(Realm::albums).activitiesThatWait(world.engine.wallTime()); });
    };
    // The film has 100 bytes and room is 50. The remark builds on the film and has to stay behind
    // with it, but the small photo overtakes both.
    const std::string film = addFilm(), remark = ann.comment(film), small = ann.addPhoto(album);
    EXPECT_TRUE(bob.find(small) && !bob.find(film) && !ann.refusalOf(remark).size());
    // Only the film counts as waiting for another attempt; the remark has no refusal of its own.
    ASSERT_EQ(waiting().size(), 1u);
    EXPECT_EQ(waiting()[0].refusal.text, "the neighbourhood has no room for it");
    world.advance(1h);
    // The wait for the next attempt must not keep lumend alive.
    EXPECT_FALSE(ann.lumend.running());

    disk->space = 1000;
    world.advance(2h);
    // The film goes at a later attempt, and then the remark can follow.
    EXPECT_TRUE(bob.find(film) && bob.find(remark));

    disk->space = 50;
    const std::string unwanted = addFilm();
    *ann.ask(kMSGAModelDeleteAssetCollectionWithGUIDFn, {{kMSGAAssetCollectionGUIDKey, unwanted}});
    EXPECT_FALSE(ann.find(unwanted));
    // Deleting a photo that never got through also clears its upload, so nothing is left to try
    // again.
    EXPECT_EQ(ann.withClient([](Client& client) { return client.model(Realm::albums).activityCount(); }), 0u);
}

TEST_F(Albums, AVideosURLIsItsDownloadedFile) {
    Item video = ann.newPhoto();
    video.assets[0].type = MSAsset::video;
    *ann.ask(kMSGAModelAddAssetCollectionsFn,
             {{kMSGAAlbumGUIDKey, album}, {kMSGAAssetCollectionsKey, Array{Value(recordFields::encode(video))}}});
    const auto urlOf = [&](const std::string& GUID) {
        return bob.ask(kMSGAModelVideoURLForAssetCollectionWithGUIDFn, {{kMSGAAssetCollectionGUIDKey, GUID}});
    };
    EXPECT_EQ(*urlOf(video.GUID), Value(fileURLForPath(bob.find(video.GUID)->assets[0].path)));
    // The asset of this one is no video, so the request fails instead of giving the photo's file.
    EXPECT_FALSE(urlOf(photo));
}

// Ann's device resets her stream, dies before it hears that this was done, and repeats the request
// later. What her tablet has added in between must survive the repetition.
TEST_F(Albums, ARequestWhoseAnswerWasLostUndoesNothingThatCameAfterIt) {
    ann.addToStream();
    // No limit yet, but the object has to be in place before lumend starts, so that its space can
    // be changed later.
    const auto disk = std::make_shared<DiskTrouble>(DiskTrouble{INT64_MAX});
    ann.device.publishInEachProgram<DiskTrouble>(disk);
    ann.callStream([](MSDaemonProtocols& lumend) { lumend.resetServerStateForPersonID(signedInPersonID()); });
    // Two files are stored: the album's photo and the stream's. When one is left, the service has
    // done the reset; stopping right there leaves the answer unheard.
    ASSERT_TRUE(stepUntil([&] { return storedFiles() == 1; }));
    disk->space = 0;  // holds the next life back
    ann.lumend.kill();
    // The reset is still queued on Ann's device, which is what the next life will send again.
    ASSERT_EQ(ann.withClient([](Client& client) { return client.model(Realm::stream).activityCount(); }), 1u);

    const std::string later = annsTablet.addToStream();
    disk->space = INT64_MAX;
    world.advance(25h);
    // Only the tablet's item is left: the first reset took the earlier one, and the repeated one
    // took nothing.
    EXPECT_EQ(ann.published(Realm::stream), std::vector{later + " " + later});
}

TEST_F(Albums, WhatIsTakenBackBeforeItWasSentNeverGoesAndANewNameCountsAtOnce) {
    // Without Wi-Fi everything below stays queued on Ann's device.
    ann.device.setFact(facts::wifi, false);
    const std::string late = ann.addPhoto(album), remark = ann.comment(late), dropped = ann.createAlbum(),
                      guest = ann.invite(dropped, "bob@example.com");
    *ann.ask(kMSGAModelDeleteAssetCollectionWithGUIDFn, {{kMSGAAssetCollectionGUIDKey, late}});
    *ann.ask(kMSGAModelDeleteAlbumWithGUIDFn, {{kMSGAAlbumGUIDKey, dropped}});
    for (const char* name : {"Mistyped", "Trip 2"})
        *ann.ask(kMSGAModelModifyAlbumMetadataFn, {{kMSGAAlbumKey, Dictionary{{"GUID", album}, {"name", name}}}});
    EXPECT_EQ(ann.find(album)->name, "Trip 2");
    for (const std::string& gone : {late, remark, dropped, guest}) EXPECT_FALSE(ann.find(gone));
    const Model model = ann.withClient([](Client& client) { return client.model(Realm::albums); });
    // The four additions are gone from the queue, with the comment and the invitation going along
    // with what they belonged to. Of the two names the later has replaced the earlier.
    EXPECT_EQ(model.activityCount(), 3u) << "two removals and one name";
    ann.device.setFact(facts::wifi, true);
    world.settle();
    // The same model gives 3 before and 0 now: it reads the present state and is no snapshot.
    EXPECT_EQ(model.activityCount(), 0u);
    EXPECT_EQ(bob.find(album)->name, "Trip 2");
}

TEST_F(Albums, AQueuedPhotoGoesWithItsAlbumOnlyIfTheServiceAgreesAndIsNamedIfOthersEndThat) {
    *ann.ask(kMSGAModelSetMultipleContributorsEnabledFn, {{kMSGAAlbumGUIDKey, album}, {kMSGAEnabledKey, true}});
    // Queues a photo on one device while it is offline, lets somebody ask for the end of the album
    // or of a membership, and then reconnects the device.
    const auto queueAnd = [&](PhotoDevice& at, PhotoDevice& by, const char* request) {
        at.device.setFact(facts::wifi, false);
        const std::string queued = at.addPhoto(album);
        *by.ask(request, inAlbum);
        at.device.setFact(facts::wifi, true);
        world.settle();
        return queued;
    };
    // Bob may not delete Ann's album, so his queued photo still reaches her.
    EXPECT_TRUE(ann.find(queueAnd(bob, bob, kMSGAModelDeleteAlbumWithGUIDFn)));
    // The owner does not get out by unsubscribing, and her photo goes out as well.
    EXPECT_TRUE(bob.find(queueAnd(ann, ann, kMSGAModelUnsubscribeFromAlbumWithGUIDFn)));
    // Bob may leave, so his photo is dropped with his membership. Hence four items below: the
    // album, the first photo and the two that went through.
    EXPECT_FALSE(bob.find(queueAnd(bob, bob, kMSGAModelUnsubscribeFromAlbumWithGUIDFn)));
    EXPECT_EQ(ann.published(Realm::albums).size(), 4u) << "the album and three photos";

    const std::string entry = ann.invite(album, "bob@example.com");
    *bob.ask(kMSGAModelSubscribeToAlbumWithGUIDFn, inAlbum);
    bob.device.setFact(facts::wifi, false);
    const std::string early = bob.addPhoto(album);
    *ann.ask(kMSGAModelRemoveAccessControlEntryWithGUIDFn, {{kMSGASharingRelationshipGUIDKey, entry}});
    // A new invitation does not restore the membership that the removed one gave. When Bob is
    // back, his photo is refused until he accepts.
    ann.invite(album, "bob@example.com");
    bob.device.setFact(facts::wifi, true);
    EXPECT_EQ(bob.refusalOf(early), "accept the invitation first");

    const std::string late = queueAnd(bob, ann, kMSGAModelDeleteAlbumWithGUIDFn);
    EXPECT_EQ(bob.refusalOf(late), "there is no such album");
    // The earlier photo keeps the reason it was first refused for, although the album is gone by
    // now.
    EXPECT_EQ(bob.refusalOf(early), "accept the invitation first");
    EXPECT_EQ(storedFiles(), 0u);
    *bob.ask(kMSGAModelDeleteAssetCollectionWithGUIDFn, {{kMSGAAssetCollectionGUIDKey, late}});
    // A refused photo stays on Bob's device to show its error until he deletes it himself.
    EXPECT_FALSE(bob.find(late));
}

TEST_F(Albums, WhoHasLeftAnAlbumStillTakesBackWhatIsHisOwn) {
    EXPECT_TRUE(
        ann.ask(kMSGAModelSetMultipleContributorsEnabledFn, {{kMSGAAlbumGUIDKey, album}, {kMSGAEnabledKey, true}}));
    const std::string his = bob.addPhoto(album), remark = bob.comment(photo);
    bob.device.setFact(facts::wifi, false);
    // Queued while he is offline: Ann's photo, which is not his to delete, and his own photo and
    // comment.
    for (const std::string& GUID : {photo, his})
        *bob.ask(kMSGAModelDeleteAssetCollectionWithGUIDFn, {{kMSGAAssetCollectionGUIDKey, GUID}});
    *bob.ask(kMSGAModelDeleteCommentWithGUIDFn, {{kMSGACommentGUIDKey, remark}});
    // Ann removes every entry, so Bob is out of the album before his deletions arrive.
    for (const std::string& GUID : textsIn(*ann.ask(kMSGAModelAccessControlGUIDsFn, inAlbum)))
        *ann.ask(kMSGAModelRemoveAccessControlEntryWithGUIDFn, {{kMSGASharingRelationshipGUIDKey, GUID}});
    bob.device.setFact(facts::wifi, true);
    world.advance(1min);
    for (PhotoDevice* device : {&ann, &annsTablet})
        EXPECT_TRUE(device->find(photo) && !device->find(his) && !device->find(remark));
}

TEST_F(Albums, AnnouncementsCountOnlyFromTheOwner) {
    TestDevice& evesPhone = addDevice("Eve", {"phone", "eve@example.com"});
    // Speaks on the announcements' topic directly, so Eve can say what her own lumend would not.
    TestCorrespondent eve(evesPhone, {announcementTopic});
    const auto announce = [&](const Value& root, const char* type) {
        eve.program.run([&] {
            *eve.service().sendMessage({{"albumData", archivedData(root)}, {"type", type}}, {"bob@example.com"}, 0);
        });
        world.settle();
    };
    const auto before = bob.published(Realm::albums);
    // Names Eve as the owner, as fits the sender, but the album that Bob knows under this GUID is
    // Ann's.
    announce(archive(MSGAAlbum{album, "Trip", "eve@example.com"}), "delete");
    // Names Ann as the owner, but Eve is the sender.
    announce(archive(MSGAAlbum{"forged", "Trip", "ann@example.com"}), "new");
    EXPECT_EQ(bob.device.log->count("An announcement is dropped"), 2);
    // A well-formed archive of something that is no album. It is reported as undecodable and not
    // counted among the dropped ones.
    announce(archive(posixError(posix::exists)), "new");
    EXPECT_EQ(bob.device.log->count("Unable to decode album information"), 1);
    announce(archive(MSGAAlbum{album, "Hers", "eve@example.com"}), "new");
    // Sender and owner agree and the GUID is new to Bob, but the service has no such album, so
    // nothing may appear.
    announce(archive(MSGAAlbum{"unbacked", "Hers", "eve@example.com"}), "new");
    EXPECT_EQ(bob.published(Realm::albums), before);
}

TEST_F(Albums, OnlyAMissingPersonMeansEverybody) {
    // A number is an error and must not pass for a missing person, which would delete everything.
    EXPECT_EQ(bob.ask(kMSGAModelForgetEverythingFn, {{kMSGAPersonIDKey, 7}}).error().domain, "AlbumConveyDaemon");
    // Another person's data may go, but Bob's stays.
    EXPECT_TRUE(bob.ask(kMSGAModelForgetEverythingFn, {{kMSGAPersonIDKey, "kim"}}) && bob.find(photo));
    EXPECT_TRUE(bob.ask(kMSGAModelForgetEverythingFn, {{kMSGAPersonIDKey, Value()}}) && !bob.find(photo));
    world.advance(39s + 500ms);  // lumend is about to end
    *bob.ask(kMSGAModelRefreshFn);
    // The request has been taken, but its result is not there yet. It must not be lost when that
    // life of lumend ends: a second later Bob has everything again.
    EXPECT_FALSE(bob.find(photo));
    world.advance(1s);
    EXPECT_EQ(bob.published(Realm::albums), ann.published(Realm::albums));
    // Dots and slashes are escaped, so the whole ID makes one folder name and cannot lead upwards.
    EXPECT_EQ(bob.app.run([] { return folderOf(Realm::stream, "../../x").filename(); }), "%2E%2E%2F%2E%2E%2Fx");
}

}  // namespace
