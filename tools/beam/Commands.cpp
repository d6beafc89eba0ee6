#include "tools/beam/Command.h"
#include "tools/beam/ListCommand.h"
#include "tools/beam/ReceiveCommand.h"
#include "tools/beam/SendCommand.h"

std::vector<Command> allCommands() {
    return {
        {"send", "FILE|FOLDER|LINK... [--to NAME]", "Sends them to a device nearby. Exits with 0 only when all has arrived.", parseSendCommand},
        {"list", "", "Shows the devices nearby as they come and go.", parseListCommand},
        {"receive", "[--yes] [--from-contacts]",
         "Lets everyone nearby, or only your contacts, send to this device. --yes accepts without asking.",
         parseReceiveCommand},
    };
}
