#include "lumend/Lumend.h"
#include "platform/launch/ProgramEntry.h"
#include "platform/launch/process/Allocator.h"

int main(int argc, char** argv) {
    shareOneArena();  // the pieces of a transfer
    runProgram(argc, argv, lumendMain);
}
