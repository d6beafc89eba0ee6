#pragma once

#include "platform/queues/VirtualEngine.h"
#include "platform/testing/TestDevice.h"

// The fixture: devices with their launchers and programs in one process, in virtual time.
//
//     TestWorld world;
//     TestDevice& phone = world.addDevice("phone");
//     TestProgram& daemon = phone.install(builtManifest("com.velmar.conveyd"), startConveyd);
//     TestProgram& app = phone.client({.identifier = "com.example.app"});
//     app.run([&] { ... });
//     world.advance(5s);
//
// Declare what the programs' callbacks write to before the world, so that it outlives them.
class TestWorld {
public:
    // The seed decides the devices' random numbers and, unless it is 0, the order in which queues take turns.
    explicit TestWorld(std::uint64_t seed = 0);
    ~TestWorld();

    TestDevice& addDevice(std::string name = "phone");
    const std::vector<std::unique_ptr<TestDevice>>& devices() const { return devices_; }

    const Path& folder() const { return folder_; }  // holds the devices' folders, and goes with the world

    void settle() { engine.runUntilIdle(); }
    void advance(Duration by) { engine.advance(by); }
    bool advanceUntil(const std::function<bool()>& holds, Duration limit) { return engine.advanceUntil(holds, limit); }

    const std::uint64_t seed;
    VirtualEngine engine;

private:
    const Path folder_;
    std::vector<std::unique_ptr<TestDevice>> devices_;
};

// The manifest of that identifier among those that the build has copied beside the programs.
Manifest builtManifest(std::string_view identifier);
