#pragma once

#include "vuvidir/SFVelmarIDIdentity.h"

// The agent's looks at the keychain, with their log lines and metrics. For any queue.

Result<void> verifyKeysOf(const SFVelmarIDIdentity& identity);  // fails only when they do not belong together
Result<void> countKeychainItems();
// The certificates and keys of all accounts.
Result<void> removeAllAccountItemsFromKeychain();
