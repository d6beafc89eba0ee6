/*
 * Starts beam by handing its parser and daemon to the shared runner.
 */
#include "tools/beam/Command.h"
#include "vuvidir/SFCompanionProtocols.h"

int main(int argc, char** argv) {
    return cli::runTool(argc, argv, parseBeamCommandLine, {"conveyd", kSFCompanionServiceName});
}
