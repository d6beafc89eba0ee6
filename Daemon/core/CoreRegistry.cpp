/*
 * Decides by the device class found among the device's facts.
 */
#include "Daemon/core/CoreRegistry.h"

#include "platform/settings/DeviceFacts.h"

bool isNoAudioAccessory() { return Facts().get(facts::deviceClass) != "audio-accessory"; }
