#pragma once

#include "platform/launch/ProgramEntry.h"

// One program that is a card service, the extension of the category "specimen", a system-UI service and an app.
inline constexpr const char *specimenIdentifier = "com.velmar.specimen", *specimenCards = "com.velmar.specimen.cards",
                            *specimenPill = "com.velmar.specimen.pill", *specimenApp = "com.velmar.specimen.app";

// An argument names the service of its cards in place of the usual one.
void startSpecimen(const Arguments& arguments);
