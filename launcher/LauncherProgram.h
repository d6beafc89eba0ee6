#pragma once

#include "launcher/Children.h"
#include "launcher/Reception.h"
#include "platform/jobs/Scheduler.h"
#include "platform/launch/ProgramEntry.h"

namespace launch {

// The launcher as a process: `launcher [--until-exit-of PROCESS] MANIFEST-FOLDER...`. `device start` runs it.
// Lives on the main queue, for as long as the process.
class LauncherProgram {
public:
    // Until it has succeeded no program is started.
    Result<void> start(Arguments arguments);

private:
    Result<void> claimDevice();
    Result<void> stopAtExitOf(std::string_view process);
    void endWithFolder();
    void stop(Duration grace);

    Descriptor lock_;
    Children children_;
    std::optional<Launcher> launcher_;
    std::optional<jobs::Scheduler> scheduler_;
    std::optional<Reception> reception_;
    std::unique_ptr<Watch> ownersEnd_, folderEnd_;
    std::vector<Subscription> signals_;
};

}  // namespace launch
