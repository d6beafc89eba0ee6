#include "vuvidir/SFFlicketTransferProtocols.h"

#include "platform/kondu/Proxy.h"

namespace {

using Manager = SDFlicketTransferManagerProtocol;
using Observer = SFFlicketTransferObserverProtocol;

struct ManagerProxy final : kondu::Proxy<Manager> {
    void transfer(const SFFlicketTransfer& transfer, const SFFlicketAction& actionTriggered) override {
        send<&Manager::transfer>(transfer, actionTriggered);
    }
};

struct ObserverProxy final : kondu::Proxy<Observer> {
    void updatedTransfer(const SFFlicketTransfer& transfer) override { send<&Observer::updatedTransfer>(transfer); }
    void removedTransfer(const SFFlicketTransfer& transfer) override { send<&Observer::removedTransfer>(transfer); }
};

}  // namespace

template <>
const kondu::Interface& kondu::interfaceOf<Manager>() {
    static const Interface interface = describe<ManagerProxy>(
        "SDFlicketTransferManagerProtocol", {method<&Manager::transfer>("transfer:actionTriggeredForAction:")});
    return interface;
}

template <>
const kondu::Interface& kondu::interfaceOf<Observer>() {
    static const Interface interface = describe<ObserverProxy>(
        "SFFlicketTransferObserverProtocol",
        {method<&Observer::updatedTransfer>("updatedTransfer:"), method<&Observer::removedTransfer>("removedTransfer:")});
    return interface;
}
