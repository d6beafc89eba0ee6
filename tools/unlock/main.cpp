#include "tools/unlock/Command.h"

int main(int argc, char** argv) { return cli::runTool(argc, argv, parseUnlockCommandLine); }
