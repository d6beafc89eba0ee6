#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// "QRASetupMainController" sets up a home audio device that is near. Its user info holds "deviceIdentifier", which also
// chooses a test mode, "sessionUUID", "rssi" and "autoStart".
ui::CardClasses homeAudioSetupCards();
