#include "tools/beam/Command.h"

std::vector<Command> allCommands() { return {}; }
