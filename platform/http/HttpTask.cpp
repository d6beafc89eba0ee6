/*
 * Passes the events of one request on to its callbacks and sees that it ends once. The flag
 * `over_` settles who ends it: the channel through completed(), or abandon(), which serves both
 * cancel() and the resource timer. Whoever sets it first brings about finish(), and what the
 * channel reports later is dropped.
 */
#include "platform/http/HttpTask.h"

#include "platform/http/HttpClientChannel.h"

namespace {

std::string textFor(urlError::Code code) {
    switch (code) {
        case urlError::cancelled: return "Cancelled";
        case urlError::badRequest: return "The request is malformed";
        case urlError::timedOut: return "The request timed out";
        case urlError::cannotFindHost: return "The host was not found";
        case urlError::cannotConnect: return "Could not connect to the server";
        case urlError::connectionLost: return "The connection was lost";
        case urlError::bodyStreamExhausted: return "The request's body cannot be sent again";
        case urlError::secureConnectionFailed: return "The secure connection failed";
        case urlError::serverCertificateUntrusted: return "The server's certificate is not trusted";
    }
    return {};
}

}  // namespace

Error makeUrlError(urlError::Code code, const Error& cause) {
    const Error error{std::string(urlErrorDomain), code, textFor(code)};
    return cause ? error.withUnderlying(cause) : error;
}

HttpTask::HttpTask(std::shared_ptr<Queue> queue, HttpTaskEvents events, std::shared_ptr<BoundPair> bodyStream)
    : queue_(std::move(queue)),
      bodyStream_(std::move(bodyStream)),
      events_(std::move(events)),
      resourceTimer_(queue_, [this] { abandon(makeUrlError(urlError::timedOut)); }) {}

HttpTask::~HttpTask() {
    // A task can go without finish(), and then the body's writer still has to learn that nobody
    // reads.
    if (bodyStream_) bodyStream_->closeReader();
}

void HttpTask::start(std::weak_ptr<HttpClientChannel> channel, Duration resourceTimeout) {
    channel_ = std::move(channel);
    if (resourceTimeout != forever) resourceTimer_.arm(resourceTimeout);
}

// `done` is queued because it must not come from inside the caller's cancel(), yet `over_` is set
// at once so that no other event slips in before it. `self` keeps the task alive until then.
void HttpTask::abandon(const Error& error) {
    if (std::exchange(over_, true)) return;
    const auto self = shared_from_this();
    queue_->async([self, error] { self->finish(error); });
    if (const auto channel = channel_.lock()) channel->queue->async([channel, self] { channel->cancel(self); });
}

void HttpTask::bodySent(std::int64_t now, std::int64_t total, std::int64_t expected) {
    if (!over_ && events_.bodySent) events_.bodySent(now, total, expected);
}

void HttpTask::headArrived(const HttpResponseHead& head) {
    if (!over_ && events_.head && !events_.head(head)) cancel();
}

void HttpTask::dataArrived(Bytes data) {
    if (!over_ && events_.data) events_.data(std::move(data));
}

void HttpTask::completed(const HttpTiming& timing, const Error& error) {
    // This callback may itself call cancel(), so `over_` is asked again below; finish() then comes
    // from abandon()'s queued task alone.
    if (!over_ && events_.timing) events_.timing(timing);
    if (!std::exchange(over_, true)) finish(error);
}

// The body's writer fails only now, so that his error does not overtake the reason for it.
void HttpTask::finish(const Error& error) {
    resourceTimer_.cancel();
    // Emptying `events_` first releases the other callbacks, and whatever they hold, before `done`
    // runs.
    if (const auto done = std::exchange(events_, {}).done) done(error);
    if (bodyStream_) bodyStream_->closeReader(error);
}
