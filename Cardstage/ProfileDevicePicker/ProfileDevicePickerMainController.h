#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// "ProfileDevicePickerMainController" installs the profile "profileData" on a TV box or speaker that the user chooses
// among those near; "pickerFlags" says which kinds. Another program learns the outcome from
// kSFDeviceProfileNotification.
ui::CardClasses profilePickerCards();
