/*
 * Runs the hand-over command line through cli::runTool, along with two service names.
 */
#include "tools/handover/Commands.h"
#include "vuvidir/SFCompanionProtocols.h"

int main(int argc, char** argv) {
    return cli::runTool(argc, argv, parseHandoverCommandLine, {"conveyd", kSFCompanionServiceName});
}
