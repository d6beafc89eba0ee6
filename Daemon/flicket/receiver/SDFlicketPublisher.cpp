#include "Daemon/flicket/receiver/SDFlicketPublisher.h"

#include "Daemon/flicket/peers/FlicketID.h"
#include "Daemon/flicket/receiver/StateReporter.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/apps/AppRegistry.h"
#include "vuvidir/Logs.h"

namespace {

constexpr Duration delayAfterConflict = 1s, delayAfterFailure = 3s, delayAfterGivingUp = 1min;
constexpr int retriesMax = 9;

}  // namespace

SDFlicketPublisher::SDFlicketPublisher(std::uint16_t port, Task propertiesDidChange)
    : queue_(Program::current().mainQueue),
      monitor_(SDStatusMonitor::sharedMonitor()),
      port_(port),
      propertiesDidChange_(std::move(propertiesDidChange)),
      failure_(Program::current().shared<PublicationFailure>()),
      restartTimer_(queue_,
                    [this] {
                        stop();
                        start(0s);
                    }),
      observers_(observeOnMainQueue({kStatusUserPictureChanged, kStatusComputerNameChanged},
                                    [this] { updateTXTRecordAndNotify(); })) {}

void SDFlicketPublisher::start(Duration delay) {
    queue_->after(delay, lifetime_.guard([this] { publish(); }));
}

void SDFlicketPublisher::stop() {
    if (!service_) return;
    monitor_->setFlicketPublished(false);
    flicket_log.notice("Hallonet advertise %@ stopped", name_);
    service_.reset();
}

void SDFlicketPublisher::publish() {
    if (service_) return;
    name_ = copyFlicketID();

    flicket_log.notice("Hallonet advertise %@", name_);
    const Result<unsigned> place = interface();
    auto service = [&]() -> Result<std::unique_ptr<Publication>> {
        return ServiceDiscovery::current()->publish({name_, flicketServiceType(), std::string(kFlicketServiceDomain)},
                                                    port_, txtRecord(), TRY(place),
                                                    [this](const Error& error) { publishCallBack(error); });
    }();
    if (!service) {
        flicket_log.error("SDFlicketPublisher: registration returned (%{public}@, %d)", service.error().domain,
                          service.error().code);
        // The link may come up later, and a sender that goes on waking the server keeps it from ever starting anew.
        return place ? publishCallBack(service.error()) : restartTimer_.arm(delayAfterFailure);
    }
    service_ = std::move(*service);
    queue_->async(lifetime_.guard(propertiesDidChange_));
}

Result<unsigned> SDFlicketPublisher::interface() const {
    if (disableZPLK() || monitor_->enableDemoMode() || monitor_->registerAllInterfaces()) return allInterfaces;
    if (const auto index = Network::current()->interfaceIndex(zplkInterfaceName)) return *index;
    return discoveryError::make(discoveryError::badParameter, "There is no peer-to-peer interface");
}

void SDFlicketPublisher::publishCallBack(const Error& error) {
    failure_->error = error;
    if (!error) {
        retryCount_ = 0;
        flicket_log.notice("Hallonet advertise %@ started", name_);
    } else if (error.is(discoveryError::domain, discoveryError::nameConflict)) {
        flicket_log.error("Hallonet name conflict for %@", name_);
        clearFlicketID();
        restartTimer_.arm(delayAfterConflict);
    } else {
        flicket_log.error("Hallonet advertise failed (%{public}@|%d)", error.domain, error.code);
        if (++retryCount_ > retriesMax) {
            flicket_log.error("Giving up trying to advertise with Hallonet");
            // But the server may serve for days, and nobody else would ever try again.
            retryCount_ = 0;
            restartTimer_.arm(delayAfterGivingUp);
        } else {
            flicket_log.notice("Retrying Hallonet advertise in 3 seconds...");
            restartTimer_.arm(delayAfterFailure);
        }
    }
    monitor_->setFlicketPublished(!error);
}

// Any picture can be stored here as it is, so wide-gamut photos are welcome.
TxtRecord SDFlicketPublisher::txtRecord() const {
    std::int64_t flags = kFlicketFlagsAlways | kFlicketFlagWideGamutPhoto;
    if (SFWalletAppAvailable() && !monitor_->myVelmarIDIsManaged()) flags |= kFlicketFlagWallet;
    return {{std::string(kFlicketTXTFlagsKey), std::to_string(flags)}};
}

void SDFlicketPublisher::updateTXTRecordAndNotify() {
    if (!service_) return;
    if (const auto set = service_->setTxtRecord(txtRecord()); !set)
        flicket_log.error("SDFlicketPublisher::setTxtRecord failed %@", set.error());
    queue_->async(lifetime_.guard(propertiesDidChange_));
}
