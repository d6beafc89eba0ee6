#pragma once

#include "tools/air/things/Body.h"

// Asks for the account's password, signs in, and gets a certificate and a validation record. It waits for the server,
// and leaves nothing on the disk.
Result<things::ThingAccount> signThingIn(const things::SignIn& request);
