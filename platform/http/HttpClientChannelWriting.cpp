// How a client's channel writes requests.
#include <algorithm>
#include <charconv>

#include "platform/http/HttpClientChannel.h"
#include "platform/queues/Engine.h"

namespace {

constexpr Duration continueWaitMax = 3s;
constexpr std::size_t pieceSize = 128 << 10;

// An empty block makes the last chunk.
void appendChunk(Bytes& output, const Bytes& block) {
    // Two hexadecimal digits for each byte of the size are enough for the largest value. A block
    // of 65536 bytes is announced as "10000", an empty one as "0".
    char digits[2 * sizeof block.size()];
    const std::string_view size(digits, std::to_chars(digits, std::end(digits), block.size(), 16).ptr);
    output.reserve(output.size() + size.size() + block.size() + 2 * httpLineEnd.size());
    for (const ByteView part : {asBytes(size), asBytes(httpLineEnd), ByteView(block), asBytes(httpLineEnd)})
        append(output, part);
}

}  // namespace

// Passes over requests that have left entirely and stops at the first that has not. One that
// awaits its go-ahead holds back those behind it, as their bytes may not come before its body.
// Without pipelining only the front job is considered.
HttpClientChannel::Job* HttpClientChannel::jobToWrite() {
    for (Job& job : jobs_) {
        if (job.stage != Stage::sent) return job.stage == Stage::awaitingContinue ? nullptr : &job;
        if (!options_.pipelining || job.request.headers.asksToClose()) break;
    }
    return nullptr;
}

// One piece at a time, each after the one before has left: an early answer is read in between.
void HttpClientChannel::writeNext() {
    Job* job = line_->writing || !line_->reusable ? nullptr : jobToWrite();
    if (!job) return;
    Bytes output = job->stage == Stage::waiting ? beginRequest(*job) : Bytes();
    if (job->stage == Stage::sendingBody) {
        if (const Result<void> appended = appendBody(*job, output); !appended) {
            // cancel() erases the job without telling its task, so the error is reported first.
            // The copied pointer outlives the erased job.
            complete(*job, appended.error());
            return cancel(std::shared_ptr(job->task));
        }
    }
    // A streamed body may have nothing to read yet; appendBody() has then asked to be called
    // again.
    if (output.empty()) return;

    noteActivity();
    // If write() refuses, this stays true, and nothing more is written on this line.
    line_->writing = true;
    // Why a stream takes no more is told by its reading side, after an answer that the server may have sent before.
    if (line_->stream->write(std::move(output))) line_->stream->barrier(whileLineLasts(&HttpClientChannel::written));
}

void HttpClientChannel::written() {
    line_->writing = false;
    advance();
}

Bytes HttpClientChannel::beginRequest(Job& job) {
    const HttpClientRequest& request = job.request;
    job.timing.local = line_->local;
    job.timing.remote = line_->remote;

    HttpHeaders headers;
    if (!request.headers.find("Host")) headers.add("Host", request.url.hostField());
    for (const auto& [name, value] : request.headers.fields()) headers.add(name, value);
    // A stream's length is unknown, hence chunks. An empty POST still says "Content-Length: 0",
    // while an empty GET says nothing.
    if (request.bodyStream)
        headers.add("Transfer-Encoding", "chunked");
    else if (!request.body.empty() || (request.method != "GET" && request.method != "HEAD"))
        headers.add("Content-Length", std::to_string(request.body.size()));

    job.stage = Stage::sendingBody;
    if (headers.expectsContinue()) {
        job.stage = Stage::awaitingContinue;
        continueWait_.armAt(queue->engine.now() + continueWaitMax, shared_from_this());
    }
    return toBytes(formatRequestHead(request.method, request.url.target, headers));
}

// A body of 300 KiB leaves in pieces of 128, 128 and 44 KiB, and the last one marks the job as
// sent. An empty body is marked at once, without a progress report. A failed read returns its
// error through TRY before anything is appended.
Result<void> HttpClientChannel::appendBody(Job& job, Bytes& output) {
    const HttpClientRequest& request = job.request;
    std::size_t size = 0;
    if (!request.bodyStream) {
        size = std::min(request.body.size() - job.bodySent, pieceSize);
        append(output, ByteView(request.body).subspan(job.bodySent, size));
        if (job.bodySent + size == request.body.size()) job.stage = Stage::sent;
    } else if (std::optional<Result<Bytes>> next = request.bodyStream->tryRead()) {
        const Bytes block = TRY(std::move(*next));
        size = block.size();
        appendChunk(output, block);
        if (block.empty()) job.stage = Stage::sent;
    } else {
        request.bodyStream->whenReadable(queue, whileLineLasts(&HttpClientChannel::advance));
    }
    if (size == 0) return {};

    // Counts the body alone, without the chunk sizes and line ends around it.
    job.bodySent += size;
    const std::int64_t expected = request.bodyStream ? HttpTaskEvents::unknownSize : std::ssize(request.body);
    clientQueue_->async(
        [task = job.task, size, total = job.bodySent, expected] { task->bodySent(size, total, expected); });
    return {};
}

void HttpClientChannel::stopAwaitingContinue() {
    continueWait_.cancel();
    // With pipelining the job may stand behind others, so it is searched for by its stage. There
    // may be none left when a queued call comes late.
    const auto job = std::ranges::find(jobs_, Stage::awaitingContinue, &Job::stage);
    if (job == jobs_.end()) return;
    job->stage = Stage::sendingBody;
    advance();
}
