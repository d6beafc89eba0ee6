/*
 * Runs an installed tool in the background and hands its output, line by line, and then its
 * success to the caller's queue. runTool() starts the process on the calling thread; a background
 * task reads until the output ends and then reaps the process. Ending the subscription silences
 * the callbacks and kills the tool's whole group. The task and the subscription share the
 * ToolProcess, whose mutex keeps the killing and the reaping apart.
 */
#include "platform/launch/process/Tool.h"

#include <fcntl.h>
#include <sys/wait.h>

#include <csignal>
#include <mutex>

#include "platform/launch/process/Spawn.h"
#include "platform/queues/Program.h"

namespace launch {
namespace {

// The tool has to hold the reading end: the settings made on it belong to the open pipe end, which
// would vanish with our own descriptor when start() returns.
constexpr int lifelineNumber = 3;
constexpr std::size_t toolLineSizeMax = 64 << 10;

// A tool's process, which leads a group of its own. For any thread.
class ToolProcess {
public:
    Result<void> start(const ToolRequest& request) {
        const auto program = findProgram(request.name);
        if (!program) return posixError(posix::noSuchFile, request.name + " is not installed");
        Pipe output = TRY(makePipe()), lifeline = TRY(makePipe());
        const Descriptor nothing = TRY(openFile("/dev/null", O_RDWR));
        // Number 3 is filled last, because one of the other sources may have that number here. The
        // own session makes the process number a group number too, which the negative numbers
        // below rely on.
        process_ = TRY(spawnProcess({.program = *program,
                                     .arguments = request.arguments,
                                     .descriptors = {{request.input < 0 ? nothing.get() : request.input, STDIN_FILENO},
                                                     {output.writing.get(), STDOUT_FILENO},
                                                     {nothing.get(), STDERR_FILENO},
                                                     {lifeline.reading.get(), lifelineNumber}},
                                     .ownSession = true}));
        // When the last writer of this pipe goes, the kernel sends the group the signal that the reading end names.
        fcntl(lifeline.reading.get(), F_SETOWN, -process_);
        fcntl(lifeline.reading.get(), F_SETSIG, SIGKILL);
        // Switches the signalling on, so the owner and the signal are set before it.
        fcntl(lifeline.reading.get(), F_SETFL, O_ASYNC);
        lifeline_ = std::move(lifeline.writing);
        // Our writing end closes on return; if it stayed open, readLines() would not see the end
        // of the output.
        output_ = std::move(output.reading);
        return {};
    }

    // Ends when the last holder of the writing end has closed it, which may be a child of the
    // tool. A line is cut at the limit and its rest skipped up to the newline; a last line without
    // a newline still counts.
    void readLines(const std::function<void(std::string)>& take) const {
        std::string line;
        char block[4096];
        for (ssize_t size; (size = TEMP_FAILURE_RETRY(read(output_.get(), block, sizeof block))) > 0;) {
            for (const char letter : std::string_view(block, size)) {
                if (letter == '\n')
                    take(std::exchange(line, {}));
                else if (line.size() < toolLineSizeMax)
                    line += letter;
            }
        }
        if (!line.empty()) take(line);
    }

    bool awaitSuccess() {
        // Waits without the lock, so that end() can get in and kill. The number is given up under
        // the lock, together with the reaping, after which end() finds 0 and does nothing.
        awaitEnd(process_);
        const std::lock_guard lock(mutex_);
        int status = 0;
        return waitpid(std::exchange(process_, 0), &status, 0) > 0 && status == 0;
    }

    void end() {
        const std::lock_guard lock(mutex_);
        // Zero means not started or already reaped, and kill() would take it for our own group.
        if (process_ && kill(-process_, SIGKILL) == 0) awaitEnd(process_);
    }

private:
    // Leaves its number taken, so that end() cannot hit another process.
    static void awaitEnd(int process) {
        siginfo_t information;
        TEMP_FAILURE_RETRY(waitid(P_PID, process, &information, WEXITED | WNOWAIT));
    }

    std::mutex mutex_;
    int process_ = 0;
    Descriptor lifeline_, output_;
};

}  // namespace

Subscription runTool(ToolRequest request, std::shared_ptr<Queue> queue, std::function<void(const Error&)> done) {
    const auto lifetime = std::make_shared<Lifetime>();
    const auto process = std::make_shared<ToolProcess>();
    const auto answer = [queue, done = lifetime->guard(std::move(done))](const Error& error) {
        queue->async(std::bind_front(done, error));
    };
    // Lines are read even if nobody wants them, since a full pipe would stall the tool. Whether
    // there is a receiver is noted before the guard wraps it.
    const auto passOn = [queue, wanted = request.output != nullptr,
                         output = lifetime->guard(request.output)](std::string line) {
        if (wanted) queue->async(std::bind_front(output, std::move(line)));
    };

    if (const Error error = process->start(request).error()) {
        answer(error);
    } else {
        queue->program.background([&engine = queue->program.engine, process, passOn, answer, name = request.name] {
            engine.blocking([&] {
                process->readLines(passOn);
                answer(process->awaitSuccess() ? Error() : posixError(posix::inputOutput, name + " has failed"));
            });
        });
    }
    return Subscription([lifetime, process] {
        // Comes before the kill, so that the failure which the kill causes is not reported to a
        // caller who has lost interest.
        lifetime->reset();
        process->end();
    });
}

}  // namespace launch
