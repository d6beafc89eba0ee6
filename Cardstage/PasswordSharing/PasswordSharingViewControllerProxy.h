#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// The card that gives a contact's device the password of a Wi-Fi network, or of this device's hotspot.
ui::CardClasses passwordSharingCards();
