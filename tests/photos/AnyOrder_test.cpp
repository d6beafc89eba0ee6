/*
 * Drives three simulated devices through random events, then checks that they agree and fall
 * silent. For each seed the test builds a new PhotoRun, takes 40 random steps and calls calmDown,
 * which must come before the checks because it ends the misfortunes and restores network, power
 * and accounts. liveOn then plays a milder period in which nothing is killed. On the way interrupt
 * and liveOn write down the photos that must survive, and the test looks for them in what the
 * devices publish.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "platform/power/PowerFacts.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/Misfortunes.h"
#include "platform/testing/Seeds.h"
#include "tests/photos/PhotoWorld.h"

using namespace glimvar;

namespace {

constexpr std::size_t turnsOfAPhoto = 25;  // about so many until the other devices have it

struct PhotoRun : PhotoWorld {
    explicit PhotoRun(std::uint64_t seed) : PhotoWorld(seed) {
        misfortunes.alsoHit(ether.stateFolder, [this] { ether.kill(); });
        // The random steps make requests that can fail, such as deleting the photo "none", so
        // refusals are allowed before the first step.
        for (PhotoDevice* each : devices) each->mayBeRefused = true;
    }

    // Yields 0 to count - 1, so below(3) picks one of 0, 1 and 2. The count must not be 0, as the
    // remainder would be undefined.
    std::size_t below(std::size_t count) { return random.number() % count; }

    // Queues a photo for the stream or the album, lets some tasks run, and kills something in the middle of the work.
    void interrupt(PhotoDevice& at, Realm realm) {
        const Item photo = at.newPhoto();
        const bool isTaken = at.app.run([&] {
            Client client;
            if (realm == Realm::stream) return bool(client.enqueueAssetCollections({photo}));
            (void)client.result(
                kMSGAModelAddAssetCollectionsFn,
                {{kMSGAAlbumGUIDKey, album}, {kMSGAAssetCollectionsKey, Array{Value(recordFields::encode(photo))}}});
            // The result of the request is dropped here, so the model tells whether the photo was
            // taken.
            return client.model(realm).find(photo.GUID).has_value();
        });
        // Earlier steps may have signed the device out or in as eve. Such a photo need not reach
        // Ann's devices, so it is not written down.
        const bool isHers = Facts(at.device.device).get(facts::accountName) == "ann@example.com";
        if (isTaken && isHers) (realm == Realm::stream ? streamed : neverDeleted).push_back(photo.GUID);
        // The predicate counts down and holds at 0: with turns = 3 it is true on its fourth call.
        // The strike thus falls at a random point of the first 25.
        stepUntil([turns = below(turnsOfAPhoto)]() mutable { return turns-- == 0; });
        const auto isQueued = [&] { return at.app.run([&] { return Client().model(realm).hasEnqueuedActivities(); }); };
        const bool wasQueued = isQueued();
        PhotoDevice& victim = *devices[below(3)];
        const Task strikes[] = {[&] { victim.lumend.kill(); }, [&] { at.lumend.kill(); }, [&] { misfortunes.strike(); },
                                [&] { ether.kill(); }};
        strikes[below(std::size(strikes))]();
        world.advance(15s);
        // Counts a strike only if work was queued before it and the queue was empty 15 seconds
        // later, which means that the work went on after the strike.
        strikesInMidFlight += wasQueued && !isQueued();
    }

    void step() {
        PhotoDevice& at = *devices[below(3)];
        const bool coin = below(2);
        // Before the first photo there is nothing to choose from, and below(0) must not be called.
        const std::string photo = photos.empty() ? "none" : photos[below(photos.size())];
        const Dictionary inAlbum{{kMSGAAlbumGUIDKey, album}};
        // One of these 24 events runs in each step. Repeated entries raise the odds: interrupt and
        // the misfortunes have three each, so each comes in one step of eight on average.
        const Task events[] = {
            [&] { interrupt(coin ? ann : annsTablet, Realm::stream); },
            [&] { interrupt(coin ? ann : annsTablet, Realm::stream); },
            [&] { interrupt(coin ? ann : annsTablet, Realm::albums); },
            [&] { photos.push_back(at.addPhoto(album)); },
            [&] { photos.push_back(ann.addPhoto(album)); },
            [&] { at.comment(photo); },
            [&] {
                (void)at.ask(kMSGAModelDeleteAssetCollectionWithGUIDFn, {{kMSGAAssetCollectionGUIDKey, photo}});
            },
            [&] {
                (void)at.ask(kMSGAModelModifyAlbumMetadataFn,
                             {{kMSGAAlbumKey, Dictionary{{"GUID", album}, {"name", photo}}}});
            },
            [&] {
                (void)at.ask(kMSGAModelSetMultipleContributorsEnabledFn,
                             {{kMSGAAlbumGUIDKey, album}, {kMSGAEnabledKey, coin}});
            },
            [&] {
                (void)bob.ask(coin ? kMSGAModelSubscribeToAlbumWithGUIDFn : kMSGAModelUnsubscribeFromAlbumWithGUIDFn,
                              inAlbum);
            },
            [&] { ann.invite(album, "bob@example.com"); },
            [&] { uninviteBob(); },
            [&] {
                (void)at.ask(kMSGAModelRefreshFn, {{kMSGAResetSyncKey, true}});
            },
            [&] { at.device.setFact(facts::accountName, coin ? "" : "eve@example.com"); },
            [&] { signAllIn(); },
            [&] { at.device.setFact(facts::accountPhones, coin ? Array{"+4915112345"} : Array{}); },
            [&] { at.device.setFact(facts::wifi, coin); },
            [&] { at.device.setFact(facts::externalPower, coin); },
            [&] { coin ? cut(at.device, ether::ServiceID::push) : joinAll(); },
            [&] { at.callStream([](MSDaemonProtocols& lumend) { lumend.pauseForUUID({}); }); },
            [&] { world.advance(below(90) * 1s); },
            [&] { misfortunes.strike(); },
            [&] { misfortunes.strike(); },
            [&] { misfortunes.strike(); },
        };
        events[below(std::size(events))]();
    }

    // Removes every access entry that Ann's model has for the album. The answers are ignored,
    // since Ann may be signed out or cut off at that moment.
    void uninviteBob() {
        const auto entries = ann.withClient(
            [&](Client& client) { return client.model(Realm::albums).GUIDsIn(album, Item::Kind::access); });
        for (const std::string& entry : entries)
            (void)ann.ask(kMSGAModelRemoveAccessControlEntryWithGUIDFn, {{kMSGASharingRelationshipGUIDKey, entry}});
    }

    void signAllIn() {
        for (PhotoDevice* each : devices)
            each->device.setFact(facts::accountName, each == &bob ? "bob@example.com" : "ann@example.com");
    }

    void calmDown() {
        // The misfortunes end first, so that none of them strikes while the devices recover.
        misfortunes.endAll();
        joinAll();
        signAllIn();
        for (PhotoDevice* each : devices) {
            each->device.setFact(facts::wifi, true);
            each->device.setFact(facts::externalPower, true);
        }
        // Long enough for whatever was put off by a day to come due.
        world.advance(25h);
    }

    // Days on which nothing fails, but power and network come and go. Without power no file is fetched, and what waits
    // for the network alone goes with it.
    void liveOn() {
        // With 0 a push gives no time for downloads on battery, so files depend on external power
        // alone.
        for (PhotoDevice* each : devices)
            each->device.setFact(facts::serverBags, Dictionary{{"0", Dictionary{{kMSSSCKMaxActiveTimeAfterPush, 0}}}});
        for (int step = 0; step < 12; ++step) {
            PhotoDevice& at = *devices[below(3)];
            const Task events[] = {
                [&] { neverDeleted.push_back(ann.addPhoto(album)); },
                [&] { at.device.setFact(facts::externalPower, below(2) == 1); },
                [&] { world.advance(below(60) * 1min); },
                [&] {
                    // The comment is made without any network and waits up to 59 minutes. One
                    // minute of cellular data must then be enough to empty the queue of the
                    // albums.
                    at.device.setFact(facts::wifi, false);
                    at.comment(neverDeleted.empty() ? "none" : neverDeleted[below(neverDeleted.size())]);
                    world.advance(below(60) * 1min);
                    at.device.setFact(facts::cellularData, true);
                    world.advance(1min);
                    EXPECT_EQ(at.app.run([] { return Client().model(Realm::albums).activityCount(); }), 0u);
                    // Cellular data goes off again, so that the next round has no network once
                    // wifi is off.
                    at.device.setFact(facts::cellularData, false);
                    at.device.setFact(facts::wifi, true);
                },
            };
            events[below(std::size(events))]();
        }
        // Files that were held back on battery can come now, before the devices are compared.
        for (PhotoDevice* each : devices) each->device.setFact(facts::externalPower, true);
        world.advance(5min);
    }

    // The choices of a run draw from this one generator. An added or moved draw changes all that
    // follows for the same seed.
    Random random{world.seed};
    PhotoDevice* const devices[3] = {&ann, &annsTablet, &bob};
    const std::string album = shareAlbum();
    // The first two hold GUIDs that must be there at the end. Only those in photos are picked for
    // deletion by step, so interrupt keeps its own out of it.
    std::vector<std::string> streamed, neverDeleted, photos;
    int strikesInMidFlight = 0;
    // Declared after album, so the album is already shared when misfortunes begin to exist.
    Misfortunes misfortunes{world, {facts::radioTopic, facts::powerTopic, facts::accountTopic}};
};

TEST(PhotosInAnyOrder, AllEndWithTheSameAndThenRest) {
    const Seeds seeds(10);
    int strikesInMidFlight = 0;
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE(seed);
        PhotoRun run(seed);
        for (int step = 0; step < 40; ++step) run.step();
        strikesInMidFlight += run.strikesInMidFlight;
        run.calmDown();
        // Random steps may have taken Bob's access or his subscription, so both are renewed
        // whatever their state.
        run.ann.invite(run.album, "bob@example.com");
        *run.bob.ask(kMSGAModelSubscribeToAlbumWithGUIDFn, {{kMSGAAlbumGUIDKey, run.album}});
        run.world.advance(1h);
        run.liveOn();

        const auto shown = [](PhotoDevice& device) {
            return std::pair(device.published(Realm::albums), device.published(Realm::stream));
        };
        const auto [album, stream] = shown(run.ann);
        EXPECT_EQ(shown(run.annsTablet), shown(run.ann));
        // Bob has another account and therefore another stream, so only his albums are compared.
        EXPECT_EQ(run.bob.published(Realm::albums), album);
        for (const std::string& line : album) EXPECT_FALSE(line.ends_with("missing")) << line;
        // Exactly 1 rules out both a photo that a strike has lost and one that was sent twice
        // afterwards.
        for (const std::string& photo : run.neverDeleted) EXPECT_EQ(std::ranges::count(album, photo + " " + photo), 1);
        for (const std::string& photo : run.streamed) EXPECT_EQ(std::ranges::count(stream, photo + " " + photo), 1);
        for (PhotoDevice* own : {&run.ann, &run.annsTablet}) {
            const auto library = own->library();
            // The GUID is the part before the space: of "A A" it is "A".
            for (const std::string& photo : stream)
                EXPECT_EQ(std::ranges::count(library, photo.substr(0, photo.find(' '))), 1) << photo;
        }

        const auto starts = [&] {
            return run.ann.lumend.starts() + run.annsTablet.lumend.starts() + run.bob.lumend.starts();
        };
        // At rest means that a whole week starts lumend on none of the three devices, not even for
        // a moment.
        const int before = starts();
        run.world.advance(7 * 24h);
        EXPECT_EQ(starts(), before);
        for (PhotoDevice* each : run.devices) EXPECT_FALSE(each->lumend.running());
    }
    // Guards the test itself: if no strike ever hit queued work, the runs above would have proved
    // little. Too few seeds are excused.
    EXPECT_TRUE(strikesInMidFlight > 0 || !seeds.enoughForAllEnds);
}

}  // namespace
