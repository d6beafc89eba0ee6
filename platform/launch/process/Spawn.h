#pragma once

#include <map>

#include "platform/values/Files.h"

namespace launch {

// How to start a process. It gets no descriptors but the standard ones and those named here, and no signal is ignored.
struct SpawnRequest {
    Path program;
    std::vector<std::string> arguments;
    std::map<std::string, std::string> settings;   // on top of our own environment
    std::vector<std::pair<int, int>> descriptors;  // ours, and its number there
    std::vector<int> blockedSignals;
    Path workingFolder;
    bool ownSession = false;
};

// A path, or a name in PATH. Folders of PATH that are not absolute do not count.
std::optional<Path> findProgram(const Path& program);

struct Pipe {
    Descriptor reading, writing;
};
Result<Pipe> makePipe();  // close-on-exec

Result<int> spawnProcess(const SpawnRequest& request);  // answers the process number

// For execv and its kin; points into the texts.
std::vector<char*> nullTerminated(std::vector<std::string>& texts);

// A descriptor that becomes readable when the process has ended.
Result<Descriptor> watchableProcess(int process);

}  // namespace launch
