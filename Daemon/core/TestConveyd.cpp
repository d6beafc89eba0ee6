#include "Daemon/core/TestConveyd.h"

#include "Daemon/core/DaemonEntry.h"
#include "Daemon/status/Preferences.h"
#include "platform/settings/Defaults.h"
#include "vuvidir/Names.h"

TestProgram& installConveyd(TestDevice& device, std::vector<AddRows> features) {
    *Defaults(daemonDefaultsDomain, device.device).set(oneTimeFlicketResetKey, true);
    return device.install(builtManifest("com.velmar.conveyd"),
                          [features = std::move(features)] { startConveyd(features); });
}

TestProgram& entitledClient(TestDevice& device) {
    return device.client({.identifier = "com.example.app",
                          .entitlements = {{"application-identifier", "EXAMPLE123.com.example.app"},
                                           {kSFEntitlementClient, true},
                                           {kSFEntitlementDiagnostics, true},
                                           {kSFEntitlementSession, true},
                                           {kSFEntitlementFlicketBrowse, true},
                                           {kSFEntitlementFlicketSendAs, true},
                                           {kSFEntitlementFlicketSettings, true}}});
}
