#include "Daemon/Features.h"
#include "Daemon/core/DaemonEntry.h"
#include "platform/launch/ProgramEntry.h"

int main(int argc, char** argv) {
    runProgram(argc, argv, [] { startConveyd(allFeatures()); });
}
