#include "platform/testing/TestProgram.h"

#include <csignal>

#include "platform/kondu/LauncherLine.h"
#include "platform/testing/TestHost.h"
#include "platform/testing/TestWorld.h"

namespace {

struct KeptObjects {
    ~KeptObjects() {
        while (!objects.empty()) objects.pop_back();
    }

    std::vector<std::shared_ptr<void>> objects;
};

}  // namespace

TestProgram::TestProgram(TestDevice& device, Manifest manifest, StartFunction start)
    : device(device), manifest(std::move(manifest)), start_(std::move(start)) {}

TestProgram::~TestProgram() = default;

Program& TestProgram::program() {
    if (!process_ || !process_->program->mainQueue->isCurrent()) start();
    if (!process_) fatal("\"" + manifest.identifier + "\" has ended while it started");
    return *process_->program;
}

kondu::Peer TestProgram::peer() { return program().find<kondu::LauncherLine>()->self(); }

void TestProgram::keepErased(std::shared_ptr<void> object) {
    program().shared<KeptObjects>()->objects.push_back(std::move(object));
}

void TestProgram::start() { device.host_->start(*this); }

void TestProgram::kill() { signal(SIGKILL); }

void TestProgram::restart() {
    kill();
    start();
}

void TestProgram::signal(int number) {
    if (process_) device.host_->signal(*process_, number);
    device.world.settle();
}
