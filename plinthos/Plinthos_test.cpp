#include "plinthos/Plinthos.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <csignal>

#include "platform/launch/process/Spawn.h"
#include "platform/testing/TestWorld.h"

namespace {

TEST(WatchedProcess, IsGoneOnceItHasEndedAndNotForWantOfADescriptor) {
    TestWorld world;
    TestProgram& home = world.addDevice().client();
    rlimit usual{};
    getrlimit(RLIMIT_NOFILE, &usual);
    for (const bool lacksDescriptor : {false, true}) {  // a sanitizer needs one at its first look at an object
        SCOPED_TRACE(lacksDescriptor);
        const int process = *launch::spawnProcess({.program = "/bin/sleep", .arguments = {"60"}});
        int ends = 0;
        const auto watch = [&] { return optionsOfThisComputer().watchProcess(process, [&] { ++ends; }); };
        home.run([&] {
            const rlimit none{0, usual.rlim_max};
            if (lacksDescriptor) setrlimit(RLIMIT_NOFILE, &none);
            home.keep(watch());
            setrlimit(RLIMIT_NOFILE, &usual);
        });
        world.advance(10s);
        EXPECT_EQ(ends, 0);
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
        world.advance(10s);
        EXPECT_EQ(ends, 1);

        home.run([&] { home.keep(watch()); });
        world.settle();
        EXPECT_EQ(ends, 2);
    }
}

}  // namespace
