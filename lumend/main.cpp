#include "lumend/Lumend.h"
#include "platform/launch/ProgramEntry.h"

int main(int argc, char** argv) { runProgram(argc, argv, lumendMain); }
