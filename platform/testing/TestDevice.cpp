/*
 * Keeps a device's programs in programs_ for as long as the device lives, while host_, which runs
 * the launcher's side, is replaced at each reboot. Changes to facts and preferences are written
 * past any disk trouble, then made known from within the tool program, and the world settles
 * before the call returns. While there is nobody to tell, they are only written.
 */
#include "platform/testing/TestDevice.h"

#include "platform/launch/NotifyName.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceClasses.h"
#include "platform/testing/TestDisk.h"
#include "platform/testing/TestHost.h"
#include "platform/testing/TestWorld.h"

TestDevice::TestDevice(TestWorld& world, std::string name, Path folder, std::uint64_t seed)
    : world(world),
      name(std::move(name)),
      clock(world.engine),
      device(clock, std::move(folder), seed),
      log(std::make_shared<MemoryLog>()),
      host_(std::make_unique<Host>(*this)) {
    CHECK(drawDeviceIdentifiers(device));
}

TestDevice::~TestDevice() = default;

TestProgram& TestDevice::install(Manifest manifest, StartFunction start) {
    CHECK(!manifest.identifier.empty());
    TestProgram& program = *programs_.emplace_back(new TestProgram(*this, std::move(manifest), std::move(start)));
    // Marks the program for reboot(), which hands it to the next host. Clients are not started
    // again.
    program.installed_ = true;
    host_->install({&program});
    return program;
}

TestProgram& TestDevice::client(Manifest manifest, StartFunction start) {
    CHECK(manifest.services.empty());
    TestProgram& program = *programs_.emplace_back(new TestProgram(*this, std::move(manifest), std::move(start)));
    program.start();
    return program;
}

TestProgram& TestDevice::tool() {
    // Made at first need, as this adds a program: from then on hasNobodyToTell() no longer holds
    // for want of programs.
    if (!tool_) tool_ = &client();
    return *tool_;
}

bool TestDevice::hasNobodyToTell() const { return programs_.empty() || host_->stopped(); }

void TestDevice::beforeEachStart(std::function<void(Program&)> prepare) { preparations_.push_back(std::move(prepare)); }

void TestDevice::setFact(const FactInfo& fact, Value value) {
    const auto set = [&] {
        // Ends with the write, before settle() lets the programs react.
        const testDisk::Spared spared;
        *Facts(device).set(fact, std::move(value));
    };
    // Going through run() would create the tool, and with it a first program.
    if (hasNobodyToTell()) return set();
    run(set);
    world.settle();
}

void TestDevice::setPreference(std::string_view key, Value value) {
    setPreference(sharingPreferencesDomain, key, std::move(value));
}

void TestDevice::setPreference(std::string_view domain, std::string_view key, Value value) {
    const testDisk::Spared spared;
    *Defaults(domain, device).set(key, std::move(value));
    post(std::string(prefsChangedName));
}

void TestDevice::setManagedPreference(std::string_view domain, std::string_view key, Value value) {
    const testDisk::Spared spared;
    *Defaults(domain, device).managed.set(key, std::move(value));
    post(std::string(prefsChangedName));
}

void TestDevice::post(const std::string& notifyName) {
    if (hasNobodyToTell()) return;
    run([&] { NotifyName(notifyName).post(); });
    world.settle();
}

void TestDevice::stop() { host_->stop(); }

void TestDevice::halt() { host_->halt(); }

void TestDevice::reboot(const Task& whileOff) {
    // The old host has to be gone before whileOff, which may replace the whole folder, and before
    // a new one is made on it.
    host_.reset();
    if (whileOff) whileOff();
    host_ = std::make_unique<Host>(*this);
    std::vector<TestProgram*> installed;
    for (const auto& program : programs_)
        if (program->installed_) installed.push_back(program.get());
    host_->install(installed);
    world.settle();
}
