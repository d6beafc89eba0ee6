/*
 * Carries the requests and answers of one connection over its TLS stream. Input enters at take(),
 * which lets takeHead() and takeBody() feed the parser; each head opens an Exchange, and its body
 * flows to the user through a BoundPair. Answers enter at respond(), wait in their Exchange and
 * leave through sendAnswers() in the order of the requests. phase_ only moves forward, and
 * comparisons rely on the order of its values. News reaches the user through tell(), the end being
 * the last.
 */
#include "platform/http/HttpServerChannel.h"

#include <algorithm>

#include "platform/queues/Program.h"

namespace {

// One request can be read ahead while another awaits its answer; the head of a third stays unread
// until the first is done.
constexpr std::size_t openRequestsMax = 2;
constexpr Duration lingerIdleMax = 5s, lingerMax = 30s;

}  // namespace

HttpServerChannel::HttpServerChannel(std::shared_ptr<HttpServerConnection> connection, TlsStream::Layer layer,
                                     const HttpServerOptions& options)
    : queue(Program::current().makeQueue("http.server")),
      mainQueue_(queue->program.mainQueue),
      idleTimeout_(options.idleTimeout),
      watchdogTimeout_(options.watchdogTimeout),
      connection_(std::move(connection)),
      layer_(std::move(layer)),
      lastActivity_(queue->engine.now()),
      deadline_(queue, [this] { abort(posixError(posix::timedOut)); }) {}

HttpServerChannel::~HttpServerChannel() {
    // Whoever reads a half-arrived body must learn that no more will come.
    if (arrivingBody_) arrivingBody_->closeWriter(posixError(posix::connectionAborted));
}

void HttpServerChannel::start(std::size_t requestBufferSize) {
    if (phase_ != Phase::unread) return;
    phase_ = Phase::reading;
    requestBufferSize_ = requestBufferSize;
    // Counting from here puts the handshake and the first head under one watchdog timeout.
    headBegan_ = lastActivity_ = queue->engine.now();

    Stream& stream = *layer_.stream;
    // The stream belongs to this channel, so a strong reference in its callbacks would keep both
    // alive for ever.
    stream.received = [weak = weak_from_this()](std::string_view input) {
        const auto self = weak.lock();
        return self ? self->take(input) : input.size();
    };
    stream.ended = stream.gone = weakly(this, [](HttpServerChannel& self) {
        self.peerEnded_ = true;
        // While lingering this is what was waited for; before that, answers whose turn has come
        // are still sent.
        self.phase_ == Phase::lingering ? self.abort({}) : self.windDown();
    });
    stream.closed = weakly(this, [](HttpServerChannel& self, const Error& error) {
        const bool peerLeft =
            error.is(posix::domain, posix::connectionReset) || error.is(posix::domain, posix::brokenPipe);
        // A peer that just leaves is an ordinary end, which the user hears of without an error.
        self.abort(peerLeft ? Error() : error);
    });
    stream.start(queue);
    watchTime();
}

std::size_t HttpServerChannel::take(std::string_view input) {
    const std::size_t all = input.size();
    lastActivity_ = queue->engine.now();
    // One input can hold several requests, so this goes on until one of the two has to wait.
    while (phase_ == Phase::reading && !input.empty() && (parser_.hasHead() ? takeBody(input) : takeHead(input))) {
    }
    watchTime();
    // Unused input is offered again while reading. Later it is swallowed, so that the peer's end
    // can still be noticed behind it.
    return phase_ == Phase::reading ? all - input.size() : all;
}

// This and takeBody() answer whether reading can go on at once.
bool HttpServerChannel::takeHead(std::string_view& input) {
    // answerLeft() resumes the stream once there is room for another exchange.
    if (exchanges_.size() == openRequestsMax) return false;
    parser_.readHead(input);
    if (parser_.bad()) {
        stopTaking();
        // The exchange has no request but keeps its place, so the refusal leaves after the answers
        // to earlier requests.
        queueAnswer(exchanges_.emplace_back(), httpStatus::badRequest, {}, {}, Then::end);
        return false;
    }
    if (!parser_.hasHead()) {
        // Set only by the first bytes of a head; sending the rest in drips does not extend the
        // time.
        if (!headBegan_) headBegan_ = lastActivity_;
        layer_.stream->resume();
        return false;
    }
    headBegan_.reset();
    // The peer's chain is told once, and ahead of the first request, so it is known when that is
    // delivered.
    if (!std::exchange(chainTold_, true))
        tell([chain = layer_.tls->peerChain()](HttpServerConnection& connection) { connection.peerChain_ = chain; });

    arrivingBody_ = std::make_shared<BoundPair>(queue->engine, requestBufferSize_);
    HttpParser::Head& head = parser_.head;
    const Request request = std::make_shared<HttpServerRequest>(
        HttpServerRequest{std::move(head.method), std::move(head.target), std::move(head.headers), arrivingBody_});
    exchanges_.push_back({request});
    // The body comes before the news of the request, so a short one can be complete when the user
    // first sees it.
    const bool goOn = takeBody(input);
    tell([request](HttpServerConnection& connection) { connection.deliver(request); });
    return goOn;
}

bool HttpServerChannel::takeBody(std::string_view& input) {
    // A full buffer holds back the input until the user has read some of the body; this is what
    // bounds the memory.
    if (!arrivingBody_->hasRoom()) {
        arrivingBody_->whenWritable(queue, weakly(this, [](HttpServerChannel& self) { self.layer_.stream->resume(); }));
        return false;
    }
    Bytes block;
    for (std::string_view piece; !(piece = parser_.readBody(input)).empty();) {
        // The first piece and the rest of the input are the most that this call can add, so one
        // reservation is enough.
        if (block.empty()) block.reserve(piece.size() + (parser_.done() ? 0 : input.size()));
        append(block, asBytes(piece));
    }
    if (block.size() < block.capacity() / 2) block.shrink_to_fit();  // the input was mostly framing
    // What nobody wants any more is still read, for only behind it can the peer's hanging up be seen.
    std::ignore = arrivingBody_->push(std::move(block));

    if (parser_.bad()) {
        // The request can still be answered, but as its body never arrived in full, queueAnswer()
        // makes that answer the last.
        arrivingBody_->closeWriter(posixError(posix::badMessage));
        stopTaking();
        return false;
    }
    if (!parser_.done()) {
        layer_.stream->resume();
        return false;
    }
    serving_ = exchanges_.back().bodyArrived = true;
    std::exchange(arrivingBody_, nullptr)->closeWriter();
    // Only the method, target and headers were moved out of the head, so the flag still holds. It
    // must be read before the parser is replaced.
    if (parser_.head.lastOfConnection) stopTaking();
    parser_ = HttpParser(HttpParser::Kind::request);
    return true;
}

void HttpServerChannel::stopTaking() {
    if (phase_ != Phase::reading) return;
    phase_ = Phase::answering;
    headBegan_.reset();
    // Input that was held back for want of room must flow again, for take() now drops it.
    layer_.stream->resume();
}

void HttpServerChannel::respond(const Request& request, int status, HttpHeaders headers, const Bytes& body, Then then) {
    // An exchange is gone once its final answer has left, so a further answer to the same request
    // fails here.
    const auto exchange = std::ranges::find(exchanges_, request, &Exchange::request);
    if (phase_ >= Phase::windingDown || exchange == exchanges_.end() || exchange->answered)
        return tell([request, status](HttpServerConnection& connection) {
            connection.answerFailed({request, status});
        });
    queueAnswer(*exchange, status, std::move(headers), body, then);
    watchTime();
}

void HttpServerChannel::queueAnswer(Exchange& exchange, int status, HttpHeaders headers, const Bytes& body, Then then) {
    Answer answer{status};
    // Interim answers leave the exchange open; several may precede the final one.
    if (!httpStatus::isInterim(status)) {
        exchange.answered = true;
        // If the final answer comes before the whole body, the rest is no longer parsed and the
        // start of a next request cannot be found, so the connection must close.
        if ((!exchange.bodyArrived || exchange.request->headers.asksToClose()) && !headers.asksToClose())
            headers.add("Connection", "close");
        answer.closes = then == Then::end || headers.asksToClose();
        if (exchange.request) exchange.request->body->closeWriter(posixError(posix::cancelled));
        if (!exchange.bodyArrived) stopTaking();
    }
    const bool hasBody = httpStatus::allowsBody(status);
    if (hasBody) headers.add("Content-Length", std::to_string(body.size()));
    answer.bytes = toBytes(formatResponseHead(status, headers));
    // For HEAD the Content-Length still tells the size of the body that is left out.
    if (hasBody && exchange.request && exchange.request->method != "HEAD") append(answer.bytes, body);
    exchange.answers.push_back(std::move(answer));
    sendAnswers();
}

void HttpServerChannel::sendAnswers() {
    // Only the front exchange may send: if the second request is answered first, its answer waits
    // here.
    while (phase_ < Phase::lingering && !writeBlocked_ && !exchanges_.empty() && !exchanges_.front().answers.empty()) {
        Stream& stream = *layer_.stream;
        if (!stream.write(std::move(exchanges_.front().answers.front().bytes))) return abort({});
        if (stream.unsent() == 0) {
            answerLeft();
            continue;
        }
        // Until the barrier passes no other answer is written, and watchTime() limits the wait
        // from this moment.
        writeBlocked_ = queue->engine.now();
        stream.barrier(weakly(this, [](HttpServerChannel& self) {
            // A barrier also passes when the bytes are lost, but then the stream takes no more.
            if (self.phase_ == Phase::closed || !self.layer_.stream->write({})) return self.abort({});
            self.writeBlocked_.reset();
            self.answerLeft();
            self.sendAnswers();
            self.watchTime();
        }));
    }
    // Unblocked here means that the next answer in turn is not there yet. Winding down does not
    // wait for it, so answers behind it are not sent either.
    if (phase_ == Phase::windingDown && !writeBlocked_) linger();
}

void HttpServerChannel::answerLeft() {
    lastActivity_ = queue->engine.now();
    const Request request = exchanges_.front().request;
    const Answer answer = std::move(exchanges_.front().answers.front());
    exchanges_.front().answers.pop_front();
    if (request)
        tell([request, status = answer.status](HttpServerConnection& connection) {
            connection.answerLeft({request, status});
        });
    if (httpStatus::isInterim(answer.status)) return;
    // The exchanges stay as they are, but nothing more is sent from them; end() fails the answers
    // not yet reported.
    if (answer.closes) return linger();
    // At the limit takeHead() may have stopped reading, and nothing else would wake it. The size
    // must be compared before the pop.
    if (exchanges_.size() == openRequestsMax) layer_.stream->resume();
    exchanges_.pop_front();
}

void HttpServerChannel::windDown() {
    if (phase_ >= Phase::windingDown) return;
    // Without a started stream and a finished handshake no request can have come, so there is
    // nothing to answer.
    if (phase_ == Phase::unread || !layer_.tls->established()) return abort({});
    stopTaking();
    phase_ = Phase::windingDown;
    sendAnswers();
    watchTime();
}

// Closing over unread input would reset the connection, and the peer would lose the answer.
void HttpServerChannel::linger() {
    // Must precede the change of phase, as stopTaking() acts only while reading.
    stopTaking();
    phase_ = Phase::lingering;
    lingerBegan_ = lastActivity_ = queue->engine.now();
    // Dropped input still counts as activity, which the empty take() records.
    layer_.tls->discardInput(weakly(this, [](HttpServerChannel& self) { self.take({}); }));
    layer_.stream->finish();
    // The user is told now and need not wait for the peer to close.
    reportEnd({});
    if (peerEnded_) abort({});
}

void HttpServerChannel::abort(const Error& cause) {
    // The phase changes first, so that a further call, also one caused by closing the stream, does
    // nothing.
    if (std::exchange(phase_, Phase::closed) == Phase::closed) return;
    layer_.stream->close();
    deadline_.cancel();
    reportEnd(cause);
}

// A body that was cut ends only after the user has heard why, so the task holds off our destructor.
void HttpServerChannel::reportEnd(const Error& cause) {
    serving_ = false;
    tell([self = shared_from_this(), cause, cut = arrivingBody_](HttpServerConnection& connection) {
        connection.end(cause);
        if (cut) cut->closeWriter(posixError(posix::connectionAborted));
    });
    // From here on tell() is silent, so the abort() that follows lingering does not report a
    // second end.
    connection_.reset();
}

void HttpServerChannel::watchTime() {
    if (phase_ == Phase::closed) return;
    // The earliest limit wins. With the default timeouts, a last byte at 100 s and a head begun at
    // 95 s give 115 s, not 400 s.
    Instant limit = later(lastActivity_, idleTimeout_);
    for (const auto& began : {headBegan_, writeBlocked_})
        if (began) limit = std::min(limit, later(*began, watchdogTimeout_));
    // Lingering replaces the other limits: begun at 0 s with the last input at 28 s, it ends at 30
    // s rather than 33 s.
    if (lingerBegan_) limit = std::min(*lingerBegan_ + lingerMax, lastActivity_ + lingerIdleMax);
    deadline_.armAt(limit, shared_from_this());
}

void HttpServerChannel::tell(std::function<void(HttpServerConnection&)> task) {
    if (connection_) mainQueue_->async([connection = connection_, task = std::move(task)] { task(*connection); });
}
