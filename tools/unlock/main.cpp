#include "tools/unlock/Command.h"
#include "vuvidir/SFCompanionProtocols.h"

int main(int argc, char** argv) {
    return cli::runTool(argc, argv, parseUnlockCommandLine, {"conveyd", kSFCompanionServiceName});
}
