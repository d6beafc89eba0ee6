#include "pillglass/Pillglass.h"
#include "platform/launch/ProgramEntry.h"

int main(int argc, char** argv) { runProgram(argc, argv, pillglassMain); }
