#pragma once

#include "platform/crypto/SecureBytes.h"

// A line of standard input. A terminal gets the prompt, and does not show what is typed. Nothing when the input ends
// before anything was typed.
std::optional<SecureBytes> readSecretLine(const char* prompt);
