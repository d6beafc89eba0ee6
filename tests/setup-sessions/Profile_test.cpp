/*
 * Installs profiles on simulated things from a phone's program and checks both the status that
 * comes back and what the thing has saved. install() goes through SFSystemSession in a program of
 * its own, while sendRaw() sends hand-made pieces straight to the service, so the thing's own
 * checks are met as well as the phone's. Time is simulated: answers arrive while the world is
 * advanced.
 */
#include "tests/setup-sessions/SessionWorld.h"
#include "vuvidir/SFDeviceDiscovery.h"
#include "vuvidir/setup/SFSystemSession.h"

namespace {

struct Profiles : testing::Test, SessionWorld {
    // The statuses with which it has completed within the 30 s that a card allows.
    std::vector<std::int64_t> install(const Uuid& peer, const Bytes& profile) {
        std::vector<std::int64_t> statuses;
        TestProgram& app = appOn(phone.device);
        app.run([&] {
            SFSystemSession& session = *app.keep(std::make_unique<SFSystemSession>());
            session.peerDevice.identifier = peer;
            session.activate();
            session.installProfileWithData(profile, [&](const Error& error) { statuses.push_back(error.code); });
            // The answer has to come later, so the list must be empty while the call is still
            // running.
            EXPECT_THAT(statuses, testing::IsEmpty());
        });
        world.advance(29s);
        // The handler writes to the local vector by reference, so the program must be gone before
        // this returns.
        app.kill();
        return statuses;
    }
};

TEST_F(Profiles, AReadyThingIsFoundAndKeepsTheLargestProfileByteForByte) {
    TalkingThing& box = bring({"tv-box", "--ready"});
    std::vector<SFDevice> found;
    phone.app.run([&] {
        SFDeviceDiscovery& discovery = *phone.app.keep(std::make_unique<SFDeviceDiscovery>());
        discovery.discoveryFlags = SFDiscoveryNearbyInfo;
        discovery.deviceFoundHandler = [&](const SFDevice& device) { found.push_back(device); };
        discovery.activateWithCompletion({});
    });
    world.advance(2s);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].name + " " + found[0].model, "Thing Telvane1,1");
    EXPECT_THAT(phone.takeCards(), testing::IsEmpty());

    const Bytes profile = Random(1).bytes(SFProfileSizeMax);
    EXPECT_THAT(install(box.identifier, profile), testing::ElementsAre(0));
    EXPECT_TRUE(fromBase64(savedBy(box).get("profile", "")) == profile);
}

TEST_F(Profiles, WhatCannotBeKeptIsAnError) {
    TalkingThing &ready = bring({"speaker", "--ready"}), &fresh = bring({"speaker", "--name", "Fresh"});
    EXPECT_THAT(install(ready.identifier, Bytes(SFProfileSizeMax + 1)), testing::ElementsAre(kSFStatusTooLarge));
    EXPECT_THAT(install(fresh.identifier, Bytes(9)), testing::ElementsAre(kSFStatusNotFound));
    // No thing was brought with this identifier.
    EXPECT_THAT(install(Uuid{{1}}, Bytes(9)), testing::ElementsAre(kSFStatusUnreachable));

    const auto piece = [](std::size_t size, std::size_t offset) {
        return Dictionary{{"name", "profile"}, {"size", size}, {"offset", offset}, {"data", Bytes(4)}};
    };
    // In turn: a size one over the limit; 4 bytes for a profile of 3; a good start, 4 of 12; then
    // offset 8 where 4 is next. The one success leaves the profile incomplete, so nothing may be
    // saved.
    EXPECT_THAT(sendRaw(phone.device, ready.identifier, SFServiceIdentifierSystem,
                        {piece(SFProfileSizeMax + 1, 0), piece(3, 0), piece(12, 0), piece(12, 8)}),
                testing::ElementsAre(testing::Ne(0), testing::Ne(0), 0, testing::Ne(0)));
    EXPECT_EQ(savedBy(ready), Dictionary());
}

}  // namespace
