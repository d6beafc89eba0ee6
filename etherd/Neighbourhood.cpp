/*
 * Makes each service at its first use and keeps it by its number. The directory's two callbacks
 * take different ways from here: a change of layout reaches only the services that run already,
 * while a forgotten device also starts the others, so that what they have stored of it can go too.
 */
#include "etherd/Neighbourhood.h"

#include "etherd/EtherdLog.h"
#include "etherd/Services.h"
#include "etherd/TapService.h"
#include "platform/queues/Device.h"

namespace etherd {

// The directory takes the member, since the parameter queue has been moved from by then.
Neighbourhood::Neighbourhood(std::shared_ptr<Queue> queue, Device& device, const Path& stateFolder)
    : queue(std::move(queue)),
      random(device.random),
      storage(device, stateFolder),
      directory(this->queue, storage,
                {[this] { tellLayoutChanged(); }, [this](const DeviceID& gone) { forget(gone); }}) {}

Service* Neighbourhood::service(ServiceID id) {
    if (const auto found = services_.find(id); found != services_.end()) return found->second.get();
    for (const ServiceRow& row : allServices()) {
        if (row.id != id) continue;
        Result<std::unique_ptr<Service>> made = row.make(*this);
        if (made) return (services_[id] = *std::move(made)).get();
        // A service that failed is not entered in services_, so the next call tries to make it
        // again.
        etherdLog.error("The service %{public}s cannot start: %{public}@", serviceName(id), made.error());
    }
    return nullptr;
}

void Neighbourhood::carried(const Passage& passage) { service<TapService>()->tell(passage); }

void Neighbourhood::tellLayoutChanged() {
    for (const auto& [id, running] : services_) running->layoutChanged();
}

void Neighbourhood::forget(const DeviceID& device) {
    for (const ServiceRow& row : allServices())
        if (Service* started = service(row.id)) started->forget(device);
}

}  // namespace etherd
