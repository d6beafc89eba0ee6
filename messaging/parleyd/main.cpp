#include "messaging/parleyd/Parleyd.h"
#include "platform/launch/ProgramEntry.h"

int main(int argc, char** argv) { runProgram(argc, argv, daemonMain); }
