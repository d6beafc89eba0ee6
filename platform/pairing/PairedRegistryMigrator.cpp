/*
 * Passes the wish to take a watch back on to the pairing service and leaves the registry file
 * alone. The device object supplies just the pairing ID, and the reply arrives through the
 * connection, which is bound to the main queue.
 */
#include "platform/pairing/PairedRegistryMigrator.h"

#include "platform/kondu/Connection.h"
#include "platform/log/Log.h"
#include "platform/pairing/PairingControl.h"
#include "platform/queues/Program.h"

namespace {
constexpr Log migratorLog{"pairing"};
}

std::shared_ptr<PairedRegistryMigrator> PairedRegistryMigrator::sharedMigrator() {
    return Program::current().shared<PairedRegistryMigrator>();
}

PairedRegistryMigrator::PairedRegistryMigrator()
    : courier_(kondu::Connection::toService(pairing::serviceName, Program::current().mainQueue)) {}

void PairedRegistryMigrator::beginMigrationWithDevice(const PairedRegistryDevice& device,
                                                      std::function<void(const Error&)> completion) {
    // A device without a usable pairing ID gives a default Uuid. The request is sent even then, so
    // the answer still comes from the service.
    const Uuid pairingID = device.valueForProperty(PairedRegistryDevicePropertyPairingID).to<Uuid>().value_or(Uuid());
    migratorLog.notice("Begin migration of the watch with the pairing ID %{public}@", pairingID);
    courier_->remote<pairing::Control>()->migrate(pairingID, std::move(completion));
}
