/*
 * Hands the command line to the browse probe and runs it.
 */
#include "tests/browsing/BrowseProbe.h"

int main(int argc, char** argv) { runProgram(argc, argv, startBrowseProbe); }
