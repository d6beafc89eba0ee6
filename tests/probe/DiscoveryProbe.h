#pragma once

#include "platform/launch/ProgramEntry.h"

// Both go on after they return, and end the program themselves. False: the arguments make no sense.
bool discoverCommand(Arguments arguments);
bool alertCommand(const Arguments& arguments);

// Makes the request of the client service that has this name, as it is on the wire, and asks for an answer. False: the
// nearby agent has none of that name.
bool nearbyRequest(const std::string& name, std::function<void(const Error&)> done);
