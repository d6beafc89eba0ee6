#pragma once

#include "platform/log/LogSink.h"
#include "platform/settings/Facts.h"
#include "platform/testing/DeviceClock.h"
#include "platform/testing/TestProgram.h"

class TestWorld;

// A device of a TestWorld: a temporary folder, the real launcher, and programs that run inside the test's process.
// It has no preferences, and all facts but its identifiers have their defaults.
// Used from the test's body.
class TestDevice {
public:
    TestDevice(TestWorld& world, std::string name, Path folder, std::uint64_t seed);
    ~TestDevice();

    // Gives the launcher a manifest. The program starts when that says so, at the earliest when the world next runs.
    TestProgram& install(Manifest manifest, StartFunction start = {});
    // A running program that the launcher has adopted: `client({.identifier = "a", .entitlements = {{"b", true}}})`.
    // Without an identifier it is one that the launcher knows nothing of. A program with services needs install().
    TestProgram& client(Manifest manifest = {}, StartFunction start = {});

    // Runs on the main queue of every program that starts from now on, before its start function.
    void beforeEachStart(std::function<void(Program&)> prepare);
    template <class T>
    void publishInEachProgram(std::type_identity_t<std::shared_ptr<T>> object) {
        beforeEachStart([object](Program& program) { program.publish<T>(object); });
    }

    // As the `device` tool: these change, tell the running programs, and settle. Null removes a value.
    // Those that come before the first install() or client() are what the programs find at their start.
    // For a key bag that has been locked since the boot: lock it, then reboot().
    void setFact(const FactInfo& fact, Value value);
    void setPreference(std::string_view key, Value value);  // in sharingPreferencesDomain
    void setPreference(std::string_view domain, std::string_view key, Value value);
    void setManagedPreference(std::string_view domain, std::string_view key, Value value);
    void post(const std::string& notifyName);

    // Runs the function in a program without any rights, the same at each call.
    template <class Function>
    auto run(Function function) {
        return tool().run(std::move(function));
    }

    void stop();  // as `device stop`; virtual time passes until all programs have ended
    // Kills what still runs and starts a new launcher, with the installed manifests.
    void reboot(const Task& whileOff = {});

    TestWorld& world;
    const std::string name;
    DeviceClock clock;
    Device device;
    const Path& folder = device.folder;
    const std::shared_ptr<MemoryLog> log;  // of all its programs, the launcher too

private:
    friend class TestProgram;
    friend class TestWorld;
    class Host;

    TestProgram& tool();
    bool hasNobodyToTell() const;
    void halt();

    std::vector<std::function<void(Program&)>> preparations_;
    std::vector<std::unique_ptr<TestProgram>> programs_;
    TestProgram* tool_ = nullptr;
    int lastProcess_ = 1000;
    std::unique_ptr<Host> host_;
};
