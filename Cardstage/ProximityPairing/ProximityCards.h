#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// "ProximityPairingViewControllerProxy" pairs headphones or earbuds, and "ProximityStatusViewControllerProxy" shows the
// batteries of paired earbuds. AccessoryCardUserInfo has what they are told.
ui::CardClasses proximityCards();
