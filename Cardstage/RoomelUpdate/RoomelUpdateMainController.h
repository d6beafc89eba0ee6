#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// "RoomelUpdateMainController" tells that a speaker needs an update, and leads to the settings. "colorCode" of its user
// info is the speaker's colour.
ui::CardClasses speakerUpdateCards();
