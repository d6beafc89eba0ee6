#include "Daemon/core/CoreRegistry.h"

#include "platform/settings/Facts.h"

bool isNoAudioAccessory() { return Facts().get(facts::deviceClass) != "audio-accessory"; }
