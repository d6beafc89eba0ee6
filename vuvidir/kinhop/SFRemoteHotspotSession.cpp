#include "vuvidir/kinhop/SFRemoteHotspotSession.h"

#include "vuvidir/Errors.h"
#include "vuvidir/SFCompanionProtocols.h"

namespace {

struct FoundHotspots final : SFRemoteHotspotClient {
    explicit FoundHotspots(SFRemoteHotspotSession::Found found) : found(std::move(found)) {}
    void updatedFoundDeviceList(std::vector<SFRemoteHotspotDevice> devices) override { found(devices); }

    const SFRemoteHotspotSession::Found found;
};

}  // namespace

SFRemoteHotspotSession::SFRemoteHotspotSession(Found found, Failed failed, std::shared_ptr<Queue> queue)
    : found_(std::move(found)),
      failed_(std::move(failed)),
      connection_(kondu::Connection::toService(std::string(kSFCompanionServiceName), std::move(queue))) {
    connection_->interrupted = lifetime_.guard([this] {
        if (std::exchange(browser_, nullptr)) connect();
    });
    connection_->resume();
    connect();
}

SFRemoteHotspotSession::~SFRemoteHotspotSession() { connection_->invalidate(); }

void SFRemoteHotspotSession::connect() {
    connection_->remote<SFCompanionProtocol>()->createHotspotSessionForClientProxy(
        kondu::targetOf<SFRemoteHotspotClient>(std::make_shared<FoundHotspots>(lifetime_.guard(found_))),
        lifetime_.guard([this](const std::shared_ptr<kondu::Target>& browser, const Error& error) {
            browser_ = kondu::makeProxy<SFRemoteHotspotProtocol>(browser);
            if (!browser_) return Failed(failed_)(error);
            browser_->startBrowsing();
        }));
}

void SFRemoteHotspotSession::enableHotspotForDevice(SFRemoteHotspotDevice device,
                                                    SFRemoteHotspotProtocol::InfoReply completion) {
    if (browser_) return browser_->enableHotspotForDevice(std::move(device), std::move(completion));
    connection_->queue()->async([completion] { completion.fail(SFStatusError(kSFStatusNoConnection)); });
}
