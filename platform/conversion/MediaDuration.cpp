/*
 * Asks `ffprobe` for a file's length and blocks the caller until the tool ends or the limit
 * passes. The tool reads the opened descriptor as its standard input, is started and cancelled on
 * a queue made for this call, and signals its end through a semaphore.
 */
#include "platform/conversion/MediaDuration.h"

#include <fcntl.h>

#include <cmath>

#include "platform/launch/process/Tool.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/values/Text.h"

namespace {
constexpr Duration probingLimit = 10s;
}

double mediaDuration(const Path& path) {
    std::error_code ignored;
    // Opening a pipe for reading would block until somebody writes to it, so only a regular file
    // gets that far.
    const Result<Descriptor> file = is_regular_file(path, ignored) ? openFile(path, O_RDONLY) : errnoError(EINVAL);
    if (!file) return 0;

    double seconds = 0;
    // None of these formats is a list of other files.
    const launch::ToolRequest request{
        .name = "ffprobe",
        .arguments = {"-loglevel", "error", "-protocol_whitelist", "file", "-format_whitelist",
                      "mov,mp3,aac,wav,aiff,flac,ogg,amr,matroska,avi,mpeg", "-show_entries", "format=duration", "-of",
                      "csv=p=0", "file:/dev/stdin"},
        .input = file->get(),
        .output = [&](const std::string& line) { seconds = parseNumber<double>(trimmed(line)).value_or(seconds); }};
    const std::shared_ptr<Queue> queue = Program::current().makeQueue("mediaDuration");
    const Semaphore ended;
    Subscription tool;
    queue->sync([&] { tool = launch::runTool(request, queue, [ended](const Error&) { ended.signal(); }); });
    ended.wait(probingLimit);
    // The output callback writes to the local `seconds`, so the tool is cancelled before this
    // function returns.
    queue->sync([&] { tool.cancel(); });
    return std::isfinite(seconds) && seconds > 0 ? seconds : 0;
}
