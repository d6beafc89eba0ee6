#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// "QuolmSetupMainController" sets up a new phone or tablet, which shows a code to scan or to type. Besides the keys
// that every setup card gets, its user info holds "deviceClassCode", "deviceModelCode" and "autoStart".
ui::CardClasses phoneSetupCards();
