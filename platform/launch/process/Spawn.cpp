/*
 * Starts processes with posix_spawn(), whose actions and attributes set up descriptors, signals,
 * folder and session before the new program runs. spawnProcess() does not search PATH, so a bare
 * name goes through findProgram() first. Nothing here waits for a child: whoever starts one has to
 * reap it, and until then its number stays valid for watchableProcess().
 */
#include "platform/launch/process/Spawn.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/syscall.h>

#include <algorithm>
#include <csignal>

#include "platform/values/Text.h"

namespace launch {
namespace {

// A setting replaces the entry of its name: A=0 and B=2 with the setting A=1 become B=2 and A=1.
// Leaving the old entry in would give the program two values for A.
std::vector<std::string> environmentWith(const std::map<std::string, std::string>& settings) {
    std::vector<std::string> environment;
    for (char** entry = environ; *entry; ++entry) {
        const std::string text = *entry;
        if (!settings.contains(text.substr(0, text.find('=')))) environment.push_back(text);
    }
    for (const auto& [name, value] : settings) environment.push_back(name + "=" + value);
    return environment;
}

}  // namespace

// The pointers hold only as long as neither the vector nor its texts change.
std::vector<char*> nullTerminated(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (std::string& text : texts) pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

std::optional<Path> findProgram(const Path& program) {
    const char* searched = std::getenv("PATH");
    // An empty name would yield the folder itself, which can pass the test for X_OK.
    if (program.empty()) return {};
    for (const Path folder : split(searched ? searched : "", ':')) {
        // An absolute program replaces the folder here, so /bin/ls is tested as it is, while ls in
        // /usr/bin becomes /usr/bin/ls.
        const Path candidate = folder / program;
        if (candidate.is_absolute() && access(candidate.c_str(), X_OK) == 0) return candidate;
    }
    return {};
}

Result<Pipe> makePipe() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC)) return errnoError(errno);
    return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
}

Result<int> spawnProcess(const SpawnRequest& request) {
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    int highest = STDERR_FILENO;
    // The copies are made in this order, so a number given away in one pair must not be the source
    // of a later pair.
    for (const auto& [ours, theirs] : request.descriptors) {
        posix_spawn_file_actions_adddup2(&actions, ours, theirs);
        highest = std::max(highest, theirs);
    }
    // Follows the copies because it closes their sources too, where these lie above the highest
    // number. If that is 3, it closes from 4 on.
    posix_spawn_file_actions_addclosefrom_np(&actions, highest + 1);
    if (!request.workingFolder.empty()) posix_spawn_file_actions_addchdir_np(&actions, request.workingFolder.c_str());

    sigset_t blocked, all;
    sigemptyset(&blocked);
    for (int signal : request.blockedSignals) sigaddset(&blocked, signal);
    sigfillset(&all);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    // Blocked and ignored signals outlive an exec, so without these two settings the program would
    // inherit ours.
    posix_spawnattr_setsigmask(&attributes, &blocked);
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setflags(
        &attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | (request.ownSession ? POSIX_SPAWN_SETSID : 0));

    std::vector<std::string> arguments = request.arguments, environment = environmentWith(request.settings);
    arguments.insert(arguments.begin(), request.program);
    pid_t process = 0;
    // The error is returned, not left in errno. Both temporary pointer lists live until the call
    // is over.
    const int problem = posix_spawn(&process, request.program.c_str(), &actions, &attributes,
                                    nullTerminated(arguments).data(), nullTerminated(environment).data());
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&actions);
    if (problem) return errnoError(problem, request.program.native());
    return process;
}

Result<Descriptor> watchableProcess(int process) {
    Descriptor descriptor(static_cast<int>(syscall(SYS_pidfd_open, process, 0)));
    if (!descriptor) return errnoError(errno, "process " + std::to_string(process));
    return descriptor;
}

}  // namespace launch
