#pragma once

#include "vuvidir/SFVelmarIDRecords.h"

// What an account needs next on its way to a valid and trusted identity and validation record.
enum class AccountStep {
    requestIdentity,
    requestInfo,      // the contact info and the validation record
    replaceIdentity,  // its certificates are not trusted
    startOver,        // with neither identity nor record, a little later
    wait,             // the certificates cannot be judged just now
    none,             // all good
};

bool needsIdentity(const SFVelmarIDAccount& account);  // it has none, or one that is invalid or due for renewal
// Judges by the device's keychain, anchor and clock, logs why, and changes nothing. For any queue.
AccountStep nextStep(const SFVelmarIDAccount& account);
