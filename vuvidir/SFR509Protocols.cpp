/*
 * Lists for kondu the methods by which conveyd drives the stylus UI and hears its taps.
 */
#include "vuvidir/SFR509Protocols.h"

#include "platform/kondu/Proxy.h"

// Methods with arguments are named in full, one colon for each argument: five for
// updateDeviceInfoWithName, one for dismissUIAnimated.
KONDU_INTERFACE(SFR509UIProtocol, "SFR509UIProtocol",
                (updateDeviceInfoWithName,
                 .named("updateDeviceInfoWithName:batteryLevel:batteryLevelKnown:edge:orientation:")),
                (showPairingStarted), (showEnableBluetoothPill), (showPairingSuccess), (showPairingFailure),
                (showSubsequentPairSuccess), (showChargingStatus), (dismissChargingStatus), (showUnlockPrompt),
                (showPairConsentPrompt), (dismissUnlockPrompt), (dismissBTPrompt),
                (dismissUIAnimated, .named("dismissUIAnimated:")), (stopUIService))

KONDU_INTERFACE(SDR509AgentProtocol, "SDR509AgentProtocol", (enableBluetoothTapped), (pairTapped))
