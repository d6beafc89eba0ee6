#pragma once

#include "plinthos/Home.h"

// Each exports the object that serves one client. What the client has put on the screen goes with that object.
void serveHomeClient(Home& home, kondu::Connection& connection);
void serveAlertClient(Home& home, kondu::Connection& connection);
void serveButtonClient(Home& home, kondu::Connection& connection);
void serveCenterClient(Home& home, kondu::Connection& connection);
