#pragma once

#include "platform/values/Value.h"

// Stands for every part of the system that the daemon only has to tell, and that does not exist here: the call is
// written to the log, with its arguments as private text, and nothing else happens.
void recordCall(std::string_view receiver, std::string_view call, const Array& arguments = {});
