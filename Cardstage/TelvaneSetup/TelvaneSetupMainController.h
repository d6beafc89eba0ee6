#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// "TelvaneSetupMainController" sets up a TV box that is near. Its user info holds "deviceIdentifier" and "osVersion".
ui::CardClasses tvBoxSetupCards();
