#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// "CuffinSetupViewControllerProxy" offers a new watch, and leaves the pairing to the watch app. Its user info holds
// "advertisingName" and "deviceIdentifier".
ui::CardClasses watchSetupCards();
