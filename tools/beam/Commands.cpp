#include "tools/beam/Command.h"
#include "tools/beam/ReceiveCommand.h"

std::vector<Command> allCommands() {
    return {
        {"receive", "[--yes] [--from-contacts]",
         "Lets everyone nearby, or only your contacts, send to this device. --yes accepts without asking.",
         parseReceiveCommand},
    };
}
