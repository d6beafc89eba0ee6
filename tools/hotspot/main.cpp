#include "tools/hotspot/Commands.h"
#include "vuvidir/SFCompanionProtocols.h"

int main(int argc, char** argv) {
    return cli::runTool(argc, argv, parseHotspotCommandLine, {"conveyd", kSFCompanionServiceName});
}
