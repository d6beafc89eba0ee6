#include "platform/launch/ProgramEntry.h"
#include "tests/launcher/Subject.h"

int main(int argc, char** argv) { runProgram(argc, argv, startSubject); }
