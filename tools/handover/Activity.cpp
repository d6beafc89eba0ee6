/*
 * Holds what the hand-over commands share: the error for an activity that has been replaced and
 * the test for it, the search for devices that can take part, and the message for a service that
 * does not run. Managed configuration and a preference can each switch hand-over off, and both are
 * asked before the search.
 */
#include "tools/handover/Activity.h"

#include "platform/settings/Defaults.h"
#include "platform/settings/ManagedFacts.h"
#include "tools/cli/Commands.h"
#include "tools/cli/Terminal.h"

Error activityReplacedError() { return {"com.velmar.handover", 1, "That activity is no longer open"}; }

// Goes by domain and code, so the wording of the error plays no part.
bool isActivityReplaced(const Error& error) {
    const Error replaced = activityReplacedError();
    return error.is(replaced.domain, replaced.code) || error.is(posix::domain, posix::notPermitted);
}

Result<std::vector<ether::DeviceInfo>> devicesForHandover(const std::optional<std::string>& nameOrID) {
    if (!Facts().get(facts::handoverAllowed)) return cli::refusal("Managed configuration has switched hand-over off.");
    if (Defaults(sharingPreferencesDomain).boolean("DisableKinvale").value_or(false))
        return cli::refusal("The preference DisableKinvale has switched hand-over off.");
    auto devices = TRY(ownDevicesOverBluetooth(nameOrID));
    std::erase_if(devices,
                  [](const ether::DeviceInfo& device) { return !device.supportsKinvale || !device.cloudPaired; });
    // A success therefore holds at least one device, and callers need no test for an empty list.
    if (devices.empty())
        return cli::refusal(nameOrID ? *nameOrID + " cannot hand over."
                                     : "No other device of the account can hand over.");
    return devices;
}

void failWithoutService(const Error&) {
    Terminal::current()->fail(
        cli::refusal("Hand-over is not running on this device. If it was switched off, restart the device."));
}
