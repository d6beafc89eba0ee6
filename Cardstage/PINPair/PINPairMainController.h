#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// "PINPairMainController" pairs this device with one nearby that shows four digits, such as a TV box. Its user info
// holds "deviceIdentifier" and "osVersion". In a test mode it starts no session; with the flag 2 it ends in failure.
ui::CardClasses pinPairCards();
