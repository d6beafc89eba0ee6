/*
 * Checks that tools which depend on conveyd report its absence and fail instead of waiting
 * forever. The parameter is false for a phone without conveyd and true for one whose conveyd exits
 * at once, and each test runs under both.
 */
#include <gmock/gmock.h>

#include "platform/testing/TestWorld.h"
#include "tools/beam/Command.h"
#include "tools/cli/ScriptedTerminal.h"
#include "tools/device/NearbyCommand.h"

namespace {

// Tools that need conveyd, on a device that has none, or one that ends whenever it is started.
struct WithoutConveyd : testing::TestWithParam<bool> {
    WithoutConveyd() {
        if (GetParam())
            phone.install(builtManifest("com.velmar.conveyd"), [] { Program::current().exit(EXIT_FAILURE); });
    }

    TestWorld world;
    TestDevice& phone = world.addDevice();
};

TEST_P(WithoutConveyd, BeamSaysSoAndFails) {
    for (const char* command : {"list", "receive"}) {
        SCOPED_TRACE(command);
        const auto terminal = std::make_shared<ScriptedTerminal>();
        TestProgram& beam = phone.client(builtManifest("com.velmar.beam"), [=] {
            Program::current().publish<Terminal>(terminal);
            std::get<Task>(parseBeamCommandLine({command}))();
        });
        // The command gets 61 simulated seconds and must have given up by then; the single exit
        // status also shows that it ended just once.
        world.advance(61s);
        EXPECT_THAT(terminal->takeOutput(),
                    testing::ContainsRegex("beam: .*conveyd (has ended|cannot be reached|does not answer)"));
        EXPECT_EQ(beam.exitStatuses(), std::vector{1});
    }
}

TEST_P(WithoutConveyd, DeviceNearbySaysSoAndFails) {
    TestProgram& tool = phone.client(builtManifest("com.velmar.device"));
    const Result<void> listed = tool.run([] { return nearbyCommand({}, {}); });
    EXPECT_EQ(listed.error().text, GetParam() ? "conveyd does not answer" : "conveyd cannot be reached");
}

// Bool() gives false, then true, so names ending in /0 run without conveyd and those in /1 with
// the one that exits.
INSTANTIATE_TEST_SUITE_P(EndsAtOnce, WithoutConveyd, testing::Bool());

}  // namespace
