#include "notewaved/Notewaved.h"
#include "platform/launch/ProgramEntry.h"
#include "platform/launch/process/Allocator.h"

int main(int argc, char** argv) {
    keepFreedMemory(4 << 20);  // the buffers of a round of deliveries
    runProgram(argc, argv, notewavedMain);
}
