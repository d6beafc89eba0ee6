#include "messaging/agents/Remoulder/Remoulder.h"
#include "platform/launch/ProgramEntry.h"

int main(int argc, char** argv) { runProgram(argc, argv, startRemoulder); }
