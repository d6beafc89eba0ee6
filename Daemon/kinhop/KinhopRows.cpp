#include "Daemon/kinhop/KinhopRows.h"

#include "Daemon/kinhop/SDActivityAdvertiser.h"
#include "Daemon/kinhop/SDActivityPayloadManager.h"
#include "Daemon/kinhop/SDActivityScanner.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/kondu/Listener.h"
#include "vuvidir/Logs.h"

namespace {

template <class T, class... Arguments>
std::shared_ptr<T> makeAndPublish(Arguments... arguments) {
    auto object = std::make_shared<T>(std::move(arguments)...);
    Program::current().publish<T>(object);
    return object;
}

// The payload manager holds the other three, and they find it in the Program when they need it.
class Kinhop final : public Component {
public:
    void activate(const std::shared_ptr<Queue>&) override {
        advertiser_->activateService();
        scanner_->activateService();
        scanner_->start();
    }

    std::string state(StateLevel level) override {
        if (level == StateLevel::brief) return {};
        kinhop_log.notice("Dumping state");
        return formatText("Kinhop State\n%@\n%@\n%@\n%@\nKinhop State End\n", scanner_->state(), advertiser_->state(),
                          keys_->state(), payloads_->state());
    }

private:
    const std::shared_ptr<SDActivityEncryptionManager> keys_ = makeAndPublish<SDActivityEncryptionManager>();
    const std::shared_ptr<SDActivityAdvertiser> advertiser_ = makeAndPublish<SDActivityAdvertiser>(keys_);
    const std::shared_ptr<SDActivityScanner> scanner_ = makeAndPublish<SDActivityScanner>(keys_);
    const std::shared_ptr<SDActivityPayloadManager> payloads_ =
        makeAndPublish<SDActivityPayloadManager>(keys_, advertiser_, scanner_);
};

// Turns clients away, who would else wait for ever for a service that the manifest names.
class NoKinhop final : public Component {
public:
    void activate(const std::shared_ptr<Queue>& queue) override {
        for (const std::string_view service : {kSFActivityAdvertisingService, kSFActivityScanningService}) {
            const auto& listener = listeners_.emplace_back(kondu::Listener::named(std::string(service), queue));
            listener->accepted = [](const auto& connection) { connection->invalidate(); };
            listener->resume();
        }
    }

private:
    std::vector<std::shared_ptr<kondu::Listener>> listeners_;
};

std::shared_ptr<Component> makeKinhop() {
    if (SDStatusMonitor::sharedMonitor()->enableKinvale() && isNoAudioAccessory()) return std::make_shared<Kinhop>();
    return std::make_shared<NoKinhop>();
}

}  // namespace

void addKinhopRows(CoreRegistry& registry) {
    registry.features.push_back({.name = "kinhop", .order = startOrder::kinhop, .make = makeKinhop});
}
