#include "pillglass/Pillglass.h"

#include "pillglass/SSUSBApplicationDelegate.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFDeviceModel.h"

namespace {

constexpr std::uint32_t tabletWithStylus = 3;
constexpr Duration homeScreenRetry = 5s;

void startWhenHomeScreenIsAlive() {
    Program& program = Program::current();
    if (const Error error = PLSCheckHomeScreenIsAlive().error()) {
        r509_log.error("Plinthos is not alive: %{public}@", error);
        program.mainQueue->after(homeScreenRetry, startWhenHomeScreenIsAlive);
        return;
    }
    r509_log.notice("Pillglass - Done looping for Plinthos.");
    program.shared<SSUSBApplicationDelegate>()->getGoing();
}

}  // namespace

void pillglassMain() {
    r509_log.notice("Pillglass - main");
    if (SFDeviceModelCodeGet() != tabletWithStylus) {
        r509_log.notice("Pillglass - This device type doesn't need to use Pillglass for anything. Bail.");
        return Program::current().exit(0);
    }
    Program::current().shared<SSUSBApplicationDelegate>();  // holds off the idle end
    startWhenHomeScreenIsAlive();
}
