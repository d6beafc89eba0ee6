#include "platform/launch/ProgramEntry.h"
#include "tests/keystore/KeyHolder.h"

int main(int argc, char** argv) { runProgram(argc, argv, startKeyHolder); }
