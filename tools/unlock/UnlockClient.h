#pragma once

#include "vuvidir/SFUnlockProtocols.h"

// Asks conveyd for a new unlock manager, which is kept as long as the program runs. If there is none, or conveyd is
// lost later, the tool says so and ends. Replies come on the main queue.
void withUnlockManager(std::function<void(SFUnlockProtocol& manager)> use);

// As Terminal::end.
void endWith(int status, std::string_view line, std::string_view secondLine = {});

// "Plain words. (102)". Without words: what the error itself says.
std::string withCode(std::string_view words, const Error& error);
