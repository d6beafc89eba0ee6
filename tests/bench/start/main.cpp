#include "platform/launch/NotifyName.h"
#include "platform/launch/ProgramEntry.h"
#include "vuvidir/Logs.h"

// The empty program: it announces its start as conveyd does, and waits.
int main(int argc, char** argv) {
    runProgram(argc, argv, [] {
        daemon_log.notice("Started");
        NotifyName("com.velmar.empty.started").post();
    });
}
