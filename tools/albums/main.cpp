/*
 * Passes the command line and the albums parser to cli::runTool, whose result becomes the exit
 * code.
 */
#include "tools/albums/Commands.h"

int main(int argc, char** argv) { return cli::runTool(argc, argv, parseAlbumsCommandLine); }
