#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// "DwelloraDeviceDetectedMainController" offers a home accessory, and leaves its setup to the home app, which gets the
// address "urlStr" of the user info.
ui::CardClasses homeAccessoryCards();
