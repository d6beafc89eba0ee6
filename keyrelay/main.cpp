#include "keyrelay/Keyrelay.h"
#include "platform/launch/ProgramEntry.h"

int main(int argc, char** argv) { runProgram(argc, argv, startKeyrelay); }
