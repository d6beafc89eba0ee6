/*
 * Registers the receive manager as a feature whose start and stop follow those of its component.
 * The registry gets a condition and a maker, so registering alone creates no manager.
 */
#include "Daemon/flicket-receive/ReceiveManagerRows.h"

#include "Daemon/core/CoreRegistry.h"
#include "Daemon/flicket-receive/SDFlicketLessonetTransferManager.h"
#include "Daemon/flicket-receive/SDFlicketReceiveManager.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "DemoApp/SDFlicketFakeTransfer.h"

namespace {

struct Receiving final : Component {
    void activate(const std::shared_ptr<Queue>&) override { manager->start(); }
    void invalidate() override { manager->stop(); }
    std::string state(StateLevel) override { return manager->description(); }

    // Made along with the component, but it does nothing for it until activate calls start.
    const std::shared_ptr<SDFlicketReceiveManager> manager = SDFlicketReceiveManager::make(
        {.lessonet = SDFlicketLessonetTransferManager::serve, .fakeTransfers = SDFlicketFakeTransfer::playInto});
};

bool canBeam() {
    const auto monitor = SDStatusMonitor::sharedMonitor();
    // A legacy device rules beaming out unless its legacy mode is on; an audio accessory rules it
    // out either way.
    return isNoAudioAccessory() && (!monitor->legacyDevice() || monitor->legacyModeEnabled());
}

}  // namespace

void addReceiveManagerRows(CoreRegistry& registry) {
    registry.features.push_back(
        {.name = "receive manager", .order = startOrder::receiveManager, .wanted = canBeam, .make = [] {
             return std::make_shared<Receiving>();
         }});
}
