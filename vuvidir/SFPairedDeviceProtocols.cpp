/*
 * Describes both interfaces of the paired device service to kondu, which needs this to carry their
 * calls.
 */
#include "vuvidir/SFPairedDeviceProtocols.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(SFPairedDeviceDaemonInterface, "SFPairedDeviceDaemonInterface", (requestAnimationDateWithCompletion),
                (sendAnimationDate), (initialViewControllerDidAppear), (initialViewControllerDidDisappear),
                (sendDismissUIWithReason), (sendDashboardEntryWithName), (triggerChargingUIWithDismissHandler))

template <>
const kondu::Interface& kondu::interfaceOf<SFPairedDeviceClientInterface>() {
    // There are no methods to list, hence the empty braces. Built once, on the first call.
    static const Interface interface =
        detail::describe<detail::Proxy<SFPairedDeviceClientInterface>>("SFPairedDeviceClientInterface", {});
    return interface;
}
