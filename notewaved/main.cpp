#include <malloc.h>

#include "notewaved/Notewaved.h"
#include "platform/launch/ProgramEntry.h"

int main(int argc, char** argv) {
    // By itself the allocator gives the buffers of each round of deliveries back to the system, and the page faults of
    // the next round then cost more than a third of the daemon's time.
    constexpr int keptMax = 4 << 20, ownMappingMin = 1 << 20;
    mallopt(M_TRIM_THRESHOLD, keptMax);
    mallopt(M_MMAP_THRESHOLD, ownMappingMin);
    runProgram(argc, argv, notewavedMain);
}
