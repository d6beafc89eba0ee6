#include "platform/launch/ProgramEntry.h"
#include "wardend/Wardend.h"

int main(int argc, char** argv) { runProgram(argc, argv, startWardend); }
