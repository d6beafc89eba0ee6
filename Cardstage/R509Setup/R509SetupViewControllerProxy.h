#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// "Cardstage.R509SetupViewControllerProxy" pairs the first stylus of a tablet. conveyd tells it what to show, over a
// connection that the card makes when it has appeared. It reads no user info.
ui::CardClasses stylusCards();
