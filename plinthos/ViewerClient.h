#pragma once

#include "plinthos/Home.h"

// Exports the object that serves one viewer.
void serveViewer(Home& home, kondu::Connection& connection);
