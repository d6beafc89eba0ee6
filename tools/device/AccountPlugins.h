#pragma once

#include "platform/accounts/AccountStore.h"

// Loads the account plug-ins and tells them what a sign-in or a sign-out has changed. One that fails is logged.
void tellAccountPlugins(const std::optional<Account>& before, const std::optional<Account>& after);
