#pragma once

#include <optional>
#include <string>

// A watch unlocks a computer. The watch is a name or an identifier; nothing: the only one.
void autoListCommand();
void autoEnableCommand(const std::optional<std::string>& watch);
void autoDisableCommand(const std::optional<std::string>& watch);
void autoAttemptCommand();
void autoStateCommand();
