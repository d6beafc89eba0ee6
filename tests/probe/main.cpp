/*
 * Passes the command line and startProbe to runProgram, nothing more.
 */
#include "platform/launch/ProgramEntry.h"
#include "tests/probe/Probe.h"

int main(int argc, char** argv) { runProgram(argc, argv, startProbe); }
