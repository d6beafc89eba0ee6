#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// "SpecimenCard" walks through one page of every kind of element, on the card kit: Start, Code (which takes the test
// code), Room, Name, Batteries, Services with the full page About, Working and Done. Its user info may hold "status",
// with which it ends. "BrokenCard" has a faulty page file. The program's main bundle must be "specimen".
ui::CardClasses specimenCardClasses();
