#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// The card with which conveyd lets the user pick a saved password for another device.
ui::CardClasses passwordPickerCards();
