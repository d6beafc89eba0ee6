#pragma once

#include "Daemon/core/CoreRegistry.h"
#include "platform/testing/TestWorld.h"

// conveyd with chosen features on a device of a TestWorld:
//
//     TestProgram& daemon = installConveyd(phone, {addFlicketRows});
//     TestProgram& app = entitledClient(phone);
//
// It has conveyd's own manifest, and is up when the world next settles. The one-time reset of the discoverable mode
// counts as done, so a mode that the test has stored stays.
TestProgram& installConveyd(TestDevice& device, std::vector<AddRows> features = {});

// A running app "com.example.app" with every entitlement that conveyd's core asks for.
TestProgram& entitledClient(TestDevice& device);
