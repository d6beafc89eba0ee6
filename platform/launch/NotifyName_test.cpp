/*
 * Checks notify names between programs of a test world: who hears a post and with which state, how
 * long that state lasts, and that a post made close to a registration is heard once.
 */
#include "platform/launch/NotifyName.h"

#include <gtest/gtest.h>

#include "platform/testing/TestWorld.h"

namespace {

TEST(NotifyName, reachesTheObserversOfItsDeviceWithItsState) {
    std::vector<std::string> heard;
    TestWorld world;
    TestDevice &phone = world.addDevice("phone"), &watch = world.addDevice("watch");
    const auto observe = [&](TestProgram& program, std::string who, std::string name) -> Subscription& {
        return program.keep(program.run([&] {
            const NotifyName observed(name);
            return observed.observe(Program::current().mainQueue, [&heard, who, observed] {
                heard.push_back(who + " " + std::to_string(observed.state()));
            });
        }));
    };
    TestProgram &poster = phone.client(), &other = phone.client();
    observe(poster, "poster", "n");
    observe(other, "other", "n");
    // This one and the next two must stay silent: a cancelled subscription, a name that differs
    // only in case, and the same name on another device.
    observe(other, "cancelled", "n").cancel();
    observe(other, "another name", "N");
    observe(watch.client(), "another device", "n");

    poster.run([] {
        // Set before the post, because the handlers read the state only when they run.
        NotifyName("n").setState(UINT64_MAX);
        NotifyName("n").post();
    });
    // The page has counted the post already, so this observer starts with it as seen, although the
    // world has not settled yet.
    observe(other, "too late", "n");
    world.settle();
    EXPECT_EQ(heard, (std::vector<std::string>{"poster 18446744073709551615", "other 18446744073709551615"}));

    const auto state = [] { return NotifyName("n").state(); };
    // The state belongs to the device and not to the program that set it: it outlasts the poster,
    // and is 0 again after a reboot.
    poster.kill();
    EXPECT_EQ(phone.run(state), UINT64_MAX);
    phone.reboot();
    EXPECT_EQ(phone.run(state), 0u);
}

TEST(NotifyName, aPostThatOvertakesTheRegistrationIsHeardOnce) {
    for (std::uint64_t seed = 1; seed <= 30; ++seed) {
        int heard = 0;
        TestWorld world(seed);
        TestDevice& phone = world.addDevice();
        TestProgram &observer = phone.client(), &poster = phone.client();
        world.settle();
        observer.keep(
            observer.run([&] { return NotifyName("n").observe(Program::current().mainQueue, [&] { ++heard; }); }));
        // No settle() comes between the registration and this post, so either may reach the
        // launcher first. The count that observe() took has to make up for that.
        poster.run([] { NotifyName("n").post(); });
        world.settle();
        EXPECT_EQ(heard, 1) << "seed " << seed;
    }
}

}  // namespace
