/*
 * Calls keepFreedMemory with 8 << 20, which is 8,388,608, before it starts the daemon with all its
 * features.
 */
#include "Daemon/Features.h"
#include "Daemon/core/DaemonEntry.h"
#include "platform/launch/ProgramEntry.h"
#include "platform/launch/process/Allocator.h"

int main(int argc, char** argv) {
    keepFreedMemory(8 << 20);  // the blocks of a transfer
    runProgram(argc, argv, [] { startConveyd(allFeatures()); });
}
