#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// The card that pairs with a TV box by a typed or a scanned code, and sends it a saved password.
ui::CardClasses proximityAutoFillCards();
