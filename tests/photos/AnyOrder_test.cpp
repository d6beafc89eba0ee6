#include <gtest/gtest.h>

#include <algorithm>

#include "platform/power/PowerFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/Seeds.h"
#include "tests/photos/PhotoWorld.h"

using namespace glimvar;

namespace {

struct PhotoRun : PhotoWorld {
    using PhotoWorld::PhotoWorld;

    std::size_t below(std::size_t count) { return random.number() % count; }

    // Queues a photo, lets some tasks run, and kills something in the middle of the work.
    void interrupt(PhotoDevice& at) {
        const Item photo = at.newPhoto();
        *at.app.run([&] { return Client().enqueueAssetCollections({photo}); });
        streamed.push_back(photo.GUID);
        world.engine.advanceUntil([turns = below(150)]() mutable { return turns-- == 0; }, 0s);
        PhotoDevice& victim = *devices[below(3)];
        const Task strikes[] = {[&] { victim.lumend.kill(); }, [&] { at.lumend.kill(); },
                                [&] { victim.device.reboot(); }, [&] { ether.kill(); }};
        strikes[below(std::size(strikes))]();
    }

    void step() {
        PhotoDevice& at = *devices[below(3)];
        const bool coin = below(2);
        const std::string photo = photos.empty() ? "none" : photos[below(photos.size())];
        const Dictionary inAlbum{{kMSGAAlbumGUIDKey, album}};
        const Task events[] = {
            [&] { interrupt(coin ? ann : annsTablet); },
            [&] { interrupt(coin ? ann : annsTablet); },
            [&] { photos.push_back(at.addPhoto(album)); },
            [&] { photos.push_back(ann.addPhoto(album)); },
            [&] { at.comment(photo); },
            [&] {
                *at.ask(kMSGAModelDeleteAssetCollectionWithGUIDFn, {{kMSGAAssetCollectionGUIDKey, photo}});
            },
            [&] {
                *at.ask(kMSGAModelModifyAlbumMetadataFn,
                        {{kMSGAAlbumKey, Dictionary{{"GUID", album}, {"name", photo}}}});
            },
            [&] {
                (void)at.ask(kMSGAModelSetMultipleContributorsEnabledFn,
                             {{kMSGAAlbumGUIDKey, album}, {kMSGAEnabledKey, coin}});
            },
            [&] {
                *bob.ask(coin ? kMSGAModelSubscribeToAlbumWithGUIDFn : kMSGAModelUnsubscribeFromAlbumWithGUIDFn,
                         inAlbum);
            },
            [&] { ann.invite(album, "bob@example.com"); },
            [&] { at.device.setFact(facts::wifi, coin); },
            [&] { at.device.setFact(facts::externalPower, coin); },
            [&] { coin ? cut(at.device, ether::ServiceID::push) : joinAll(); },
            [&] {
                at.app.run([] {
                    keepInProgram(kondu::Connection::toService(kMSKonduServiceName, Program::current().mainQueue))
                        ->remote<MSDaemonProtocols>()
                        ->pauseForUUID({});
                });
            },
            [&] { world.advance(below(90) * 1s); },
        };
        events[below(std::size(events))]();
    }

    void calmDown() {
        joinAll();
        for (PhotoDevice* each : devices) {
            each->device.setFact(facts::wifi, true);
            each->device.setFact(facts::externalPower, true);
        }
        world.advance(25h);
    }

    Random random{world.seed};
    PhotoDevice* const devices[3] = {&ann, &annsTablet, &bob};
    const std::string album = shareAlbum();
    std::vector<std::string> streamed, photos;
};

TEST(PhotosInAnyOrder, AllEndWithTheSameAndThenRest) {
    const Seeds seeds(4);
    for (std::uint64_t seed = seeds.first; seed <= seeds.last; ++seed) {
        SCOPED_TRACE(seed);
        PhotoRun run(seed);
        for (int step = 0; step < 40; ++step) run.step();
        run.calmDown();
        run.ann.invite(run.album, "bob@example.com");
        *run.bob.ask(kMSGAModelSubscribeToAlbumWithGUIDFn, {{kMSGAAlbumGUIDKey, run.album}});
        run.world.advance(1h);

        const auto album = run.ann.published(Realm::albums);
        EXPECT_EQ(run.annsTablet.published(Realm::albums), album);
        EXPECT_EQ(run.bob.published(Realm::albums), album);
        for (const std::string& line : album) EXPECT_FALSE(line.ends_with("missing")) << line;
        for (PhotoDevice* own : {&run.ann, &run.annsTablet}) {
            EXPECT_EQ(own->published(Realm::stream).size(), run.streamed.size());
            const auto library = own->library();
            for (const std::string& photo : run.streamed) EXPECT_EQ(std::ranges::count(library, photo), 1) << photo;
        }

        const auto starts = [&] {
            return run.ann.lumend.starts() + run.annsTablet.lumend.starts() + run.bob.lumend.starts();
        };
        const int before = starts();
        run.world.advance(7 * 24h);
        EXPECT_EQ(starts(), before);
        for (PhotoDevice* each : run.devices) EXPECT_FALSE(each->lumend.running());
    }
}

}  // namespace
