/*
 * Unmounts one volume while a time limit runs against it. The worker tries the system call, then
 * perhaps a helper program, and sends its result to the queue, where the limit also fires.
 * Whichever reaches finish first gives the answer. The mutex guards only the helper's descriptor,
 * which the worker sets and the queue reads.
 */
#include "platform/mounts/Unmounting.h"

#include <sys/mount.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <csignal>

#include "platform/launch/process/Spawn.h"
#include "platform/queues/Program.h"

namespace {

std::string readToEnd(const Descriptor& source) {
    std::string text;
    char piece[1024];
    // Returns only when every copy of the pipe's writing end is closed, or on a read error, which
    // keeps the text so far.
    for (ssize_t size; (size = TEMP_FAILURE_RETRY(read(source.get(), piece, sizeof piece))) > 0;)
        text.append(piece, size);
    return text;
}

}  // namespace

void Unmounting::start() {
    const auto self = shared_from_this();
    limit_ = queue_->after(MountTable::unmountLimit, [self] { self->giveUp(); });
    queue_->program.background([self] {
        Error error;
        self->queue_->program.engine.blocking([&] { error = self->unmount(); });
        self->queue_->async([self, error] { self->finish(error); });
    });
}

Error Unmounting::unmount() {
    if (umount2(volume_.path.c_str(), UMOUNT_NOFOLLOW) == 0) return {};
    // Only a lack of permission leads to a helper; other errors, such as a busy volume, are final.
    if (errno != EPERM && errno != EACCES) return errnoError(errno);
    return volume_.isServedByProcess ? runHelper("/bin/fusermount3", {"-u", "--", volume_.path})
                                     : runHelper("/bin/umount", {"--", volume_.path});
}

// Both programs have one status for all failures. Only their last word tells that the volume is in use.
Error Unmounting::runHelper(const Path& program, std::vector<std::string> arguments) {
    Result<launch::Pipe> pipe = launch::makePipe();
    if (!pipe) return pipe.error();
    auto& [complaints, helpersEnd] = *pipe;
    // The C locale keeps the messages in English, which the comparison with "busy" below depends
    // on.
    const Result<int> process = launch::spawnProcess({.program = program,
                                                      .arguments = std::move(arguments),
                                                      .settings = {{"LC_ALL", "C"}},
                                                      .descriptors = {{helpersEnd.get(), STDERR_FILENO}}});
    if (!process) return posixError(posix::notPermitted).withUnderlying(process.error());
    // While this process held the writing end, reading would never come to an end.
    helpersEnd = {};
    if (auto watchable = launch::watchableProcess(*process)) {
        const std::lock_guard lock(mutex_);
        helper_ = std::move(*watchable);
    }

    // Read before waiting: a helper blocked on a full pipe would never exit.
    const std::string complaint = readToEnd(complaints);
    int status = 0;
    if (TEMP_FAILURE_RETRY(waitpid(*process, &status, 0)) < 0) return errnoError(errno);
    if (status == 0) return {};
    return posixError(complaint.ends_with(" busy\n") || complaint.ends_with(" busy.\n") ? posix::busy
                                                                                        : posix::notPermitted);
}

void Unmounting::giveUp() {
    {
        const std::lock_guard lock(mutex_);
        // A process descriptor cannot hit a stranger that has taken over the process number.
        if (helper_) syscall(SYS_pidfd_send_signal, helper_.get(), SIGKILL, nullptr, 0);
    }
    finish(posixError(posix::timedOut));
}

void Unmounting::finish(const Error& error) {
    queue_->cancel(limit_);
    // The later of result and limit finds no handler and does nothing.
    if (const auto done = std::exchange(done_, nullptr)) done(error);
}
