/*
 * Lists, for the two request interfaces, the methods that can be called over a connection; each
 * virtual method in the header except the destructors has its entry here.
 */
#include "vuvidir/SetupRequests.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(SFSetupRequests, "SFSetupRequests", (openSetupURL), (reenableProxCardType), (repairDevice),
                (setupDevice), (retriggerProximitySetup), (showDevicePickerWithInfo),
                (triggerDwelloraDeviceDetectedWithURL), (nfcTagReaderUIActivateWithEndpoint))

KONDU_INTERFACE(SFHeadphoneRequests, "SFHeadphoneRequests", (retriggerProximityPairing), (bluetoothUserInteraction))
