#include "tools/beam/Command.h"

int main(int argc, char** argv) { return cli::runTool(argc, argv, parseBeamCommandLine); }
