/*
 * Lists the methods of the four hand-over interfaces that can be called over a connection. Each
 * virtual method in the header except the destructors is named here, so a change to one list calls
 * for the same change in the other.
 */
#include "vuvidir/kinhop/SFKinhopProtocols.h"

#include "platform/kondu/Proxy.h"

KONDU_INTERFACE(SFActivityAdvertiserProtocol, "SFActivityAdvertiserProtocol", (advertiseAdvertisementPayload),
                (loginIDWithOptions), (peerForUUID), (pairedSFPeerDevicesWithOptions))

KONDU_INTERFACE(SFActivityAdvertiserClient, "SFActivityAdvertiserClient", (pairedDevicesChanged),
                (activityPayloadForAdvertisementPayload), (didSendPayloadForActivityIdentifier))

KONDU_INTERFACE(SFKinvaleScannerProtocol, "SFKinvaleScannerProtocol", (scanForTypes),
                (activityPayloadFromDeviceUniqueID))

KONDU_INTERFACE(SFKinvaleScannerClient, "SFKinvaleScannerClient", (foundDeviceWithDevice), (receivedAdvertisement),
                (lostDeviceWithDevice), (pairedDevicesChanged))
