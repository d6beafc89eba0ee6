#pragma once

#include "platform/launch/Options.h"
#include "platform/values/Error.h"

// False: it is none of these commands.
bool runRemoteProbe(const std::string& command, Arguments arguments);

std::vector<std::string> remoteRequestNames();
bool remoteRequest(const std::string& name, const std::function<void(const Error&)>& done);
