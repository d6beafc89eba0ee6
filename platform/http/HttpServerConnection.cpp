/*
 * The user's end of a server connection, on the main queue. Calls go to the channel through
 * onChannel(), and its news comes back as deliver(), answerLeft(), answerFailed() and end(), which
 * run the user's callbacks. underWay_ holds an answer from respond() until it is reported as sent
 * or failed. Collector gathers a request's body into one block for readBody().
 */
#include "platform/http/HttpServerConnection.h"

#include <algorithm>

#include "platform/http/HttpServerChannel.h"
#include "platform/http/HttpUrl.h"
#include "platform/queues/Program.h"

namespace {

// The body of a request, as far as it has arrived.
struct Collector {
    void goOn() {
        while (auto block = body->tryRead()) {
            if (!*block) return done(block->error());
            if ((*block)->empty()) return done(std::move(collected));
            // Comparing with the room left cannot overflow, as collected never exceeds sizeMax.
            // With a maximum of 10 and 8 collected, a block of 3 is too much.
            if ((*block)->size() > sizeMax - collected.size()) return done(posixError(posix::fileTooLarge));
            append(collected, **block);
        }
        // Copied first, because the next line moves this whole object into the callback.
        const auto [source, on] = std::pair(body, queue);
        source->whenReadable(on, [rest = std::move(*this)]() mutable { rest.goOn(); });
    }

    std::shared_ptr<BoundPair> body;
    std::size_t sizeMax;
    std::shared_ptr<Queue> queue;
    std::function<void(Result<Bytes>)> done;
    Bytes collected;
};

}  // namespace

std::string HttpServerRequest::path() const {
    const std::optional<HttpUrl> absolute = HttpUrl::parse(target);
    const std::string& local = absolute ? absolute->target : target;
    // "/a?b=1" gives "/a"; without a question mark find() gives npos and the target stays whole.
    return local.substr(0, local.find('?'));
}

void HttpServerRequest::readBody(std::size_t sizeMax, std::shared_ptr<Queue> queue,
                                 std::function<void(Result<Bytes>)> done) const {
    // Queued even if the body is complete, so done is not called from inside this call.
    queue->async([collector = Collector{body, sizeMax, queue, std::move(done)}]() mutable { collector.goOn(); });
}

HttpServerConnection::HttpServerConnection(NetworkAddress remote, Closed closed)
    : remote(std::move(remote)), queue_(Program::current().mainQueue), closed_(std::move(closed)) {}

void HttpServerConnection::schedule() {
    queue_->assertCurrent();
    if (std::exchange(scheduled_, true)) return;
    // The buffer size is taken now; a later change has no effect on this connection.
    onChannel([size = requestBufferSize_](HttpServerChannel& channel) { channel.start(size); });
}

void HttpServerConnection::respond(const Request& answered, int status, HttpHeaders headers, Bytes body, Then then) {
    queue_->assertCurrent();
    CHECK(answered && headers.wellFormed());
    underWay_.emplace_back(answered, status);
    // After the end the channel reports nothing, so the failure is queued from here. An answer
    // given after the channel closed but before end() ran stays in underWay_, and end() fails it.
    if (ended_)
        return queue_->async([self = shared_from_this(), answer = underWay_.back()] { self->answerFailed(answer); });
    onChannel([answered, status, then, headers = std::move(headers), body = std::move(body)](
                  HttpServerChannel& channel) { channel.respond(answered, status, headers, body, then); });
}

void HttpServerConnection::invalidate() {
    if (std::exchange(invalidated_, true)) return;
    onChannel([](HttpServerChannel& channel) { channel.windDown(); });
}

void HttpServerConnection::markWanted() {
    // Set directly and not through the channel's queue, so the server's makeRoom() sees it at
    // once; the flag is atomic.
    if (const auto channel = channel_.lock()) channel->markWanted();
}

void HttpServerConnection::attach(const std::shared_ptr<HttpServerChannel>& channel) {
    channel_ = channel;
    // Arming the deadline keeps the channel alive from here on, as this side holds it only weakly.
    onChannel([](HttpServerChannel& opened) { opened.watchTime(); });
}

void HttpServerConnection::onChannel(std::function<void(HttpServerChannel&)> task) {
    const auto channel = channel_.lock();
    if (!channel) return;
    Task run = [channel, task = std::move(task)] { task(*channel); };
    // The task holds the channel, so it can wait its turn in the queue if that is busy.
    if (!channel->queue->runHereIfIdle(run)) channel->queue->async(std::move(run));
}

void HttpServerConnection::deliver(const Request& arrived) {
    // The callback is copied before the call, as it may replace itself.
    if (const auto tell = request; tell && !invalidated_) tell(arrived);
}

void HttpServerConnection::answerLeft(const Answer& answer) {
    // The answer must still be under way: the channel reports it once, and before the end.
    underWay_.erase(std::ranges::find(underWay_, answer));
    if (const auto tell = sent) tell(answer.first, answer.second);
}

void HttpServerConnection::answerFailed(const Answer& answer) {
    const auto place = std::ranges::find(underWay_, answer);
    // It may have been failed by end() already, and is not reported twice.
    if (place == underWay_.end()) return;
    underWay_.erase(place);
    if (const auto tell = failed) tell(answer.first, answer.second);
}

void HttpServerConnection::end(const Error& cause) {
    ended_ = true;
    // Goes over a copy, since answerFailed() erases from the list and a callback may respond
    // again. ended_ is set before, so such a new answer is queued to fail.
    for (const Answer& answer : std::vector(underWay_)) answerFailed(answer);
    if (const auto tell = error; tell && cause && !invalidated_) tell(cause);
    if (const auto tell = invalidated) tell();
    // Comes last, after the connection's own callbacks.
    if (closed_) closed_(shared_from_this());
}
