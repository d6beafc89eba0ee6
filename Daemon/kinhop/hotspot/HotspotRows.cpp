#include "Daemon/kinhop/hotspot/HotspotRows.h"

#include "Daemon/kinhop/hotspot/SDHotspotBrowser.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/wifi/Radio.h"
#include "vuvidir/Errors.h"

namespace {

// The browser as one client has it.
class HotspotSession final : public SFRemoteHotspotProtocol {
public:
    HotspotSession(std::shared_ptr<SDHotspotBrowser> browser, SDHotspotBrowser::Client client)
        : browser_(std::move(browser)), client_(std::move(client)) {}

    void startBrowsing() override { browser_->startBrowsing(client_); }
    void stopBrowsing() override { browser_->stopBrowsing(client_); }
    void enableHotspotForDevice(SFRemoteHotspotDevice device, InfoReply completion) override {
        browser_->enableHotspotForDevice(std::move(device), std::move(completion));
    }

private:
    const std::shared_ptr<SDHotspotBrowser> browser_;
    const SDHotspotBrowser::Client client_;
};

Result<CompanionRow::Object> makeHotspotSession(const CompanionRow::Request& request) {
    const auto browser = SDHotspotBrowser::sharedBrowser();
    if (!browser) return SFStatusError(kSFStatusUnsupported);
    const auto session =
        std::make_shared<HotspotSession>(browser, kondu::makeProxy<SFRemoteHotspotClient>(request.clientProxy));
    return CompanionRow::Object{kondu::targetOf<SFRemoteHotspotProtocol>(session),
                                [session] { session->stopBrowsing(); }};
}

std::shared_ptr<Component> startHotspot() {
    wifi::Radio::start();
    if (Facts().get(facts::deviceClass) != "tv-box") SDHotspotBrowser::sharedBrowser();
    return nullptr;
}

}  // namespace

void addHotspotRows(CoreRegistry& registry) {
    registry.features.push_back({.name = "hotspot", .order = startOrder::hotspot, .make = startHotspot});
    registry.companionObjects.push_back({CompanionRow::Kind::hotspotSession, makeHotspotSession});
}
