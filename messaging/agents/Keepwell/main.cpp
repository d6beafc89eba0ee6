#include "messaging/agents/Keepwell/Keepwell.h"
#include "platform/launch/ProgramEntry.h"

int main(int argc, char** argv) { runProgram(argc, argv, keepwellMain); }
