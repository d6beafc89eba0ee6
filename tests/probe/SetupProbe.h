#pragma once

#include "vuvidir/SFClient.h"

// Makes the request of that name, if it is one of SFSetupRequests or SFHeadphoneRequests.
bool setupRequest(SFClient& client, const std::string& name, const std::function<void(const Error&)>& done);
