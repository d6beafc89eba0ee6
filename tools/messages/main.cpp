#include "tools/cli/TaskCommands.h"
#include "tools/messages/Commands.h"

int main(int argc, char** argv) { return cli::runTool(argc, argv, parseMessagesCommandLine); }
