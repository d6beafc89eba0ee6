#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// Every card that the program shows, by the name of its main controller.
ui::CardClasses allCards();

void startCardstage();
