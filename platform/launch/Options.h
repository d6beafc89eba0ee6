#pragma once

#include "platform/launch/ProgramEntry.h"

// These take an option out of a command line's arguments. What follows "--" is never one.

bool takeFlag(Arguments& arguments, std::string_view name);
std::optional<std::string> takeOption(Arguments& arguments,
                                      std::string_view name);  // the first "NAME VALUE" or "NAME=VALUE"
