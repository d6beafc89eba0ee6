#pragma once

#include "platform/crypto/SecureBytes.h"
#include "platform/values/Result.h"

// A line of standard input. A terminal gets the prompt, and does not show what is typed. When the input ends before
// anything was typed, an error that says so in a whole sentence.
Result<SecureBytes> readSecretLine(const char* prompt);
