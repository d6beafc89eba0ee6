// How a client's channel connects, and what becomes of its jobs when a connection ends.
#include "platform/http/HttpClientChannel.h"

#include <algorithm>

#include "platform/queues/Program.h"

namespace {

constexpr Duration connectivityPause = 5s;
constexpr Duration handshakePatience = 5s;  // while the host has another address

// These errors make connected() try again after a pause if the options allow waiting. Others, such
// as a refused connection, fail the jobs at once.
bool lacksConnectivity(const Error& error) {
    return error.domain == hostLookupErrorDomain || error.is(posix::domain, posix::networkDown) ||
           error.is(posix::domain, posix::networkUnreachable) || error.is(posix::domain, posix::hostUnreachable) ||
           error.is(posix::domain, posix::addressNotAvailable);
}

bool isName(const NetworkAddress& address) {
    return !address.isIPv6() && address.host.find_first_not_of("0123456789.") != std::string::npos;
}

}  // namespace

HttpClientChannel::HttpClientChannel(NetworkAddress address, HttpUrl::Scheme scheme, HttpClientOptions options,
                                     std::shared_ptr<Queue> clientQueue)
    : queue(clientQueue->program.makeQueue("http.client")),
      address_(std::move(address)),
      scheme_(scheme),
      options_(std::move(options)),
      clientQueue_(std::move(clientQueue)),
      inactivity_(queue, [this] { failAll(makeUrlError(urlError::timedOut)); }),
      continueWait_(queue, [this] { stopAwaitingContinue(); }),
      handshakeWait_(queue, [this] { handshakeStalled(); }) {}

// While a line exists the candidates stay as they are, because connected() gets an index into
// them. With two other addresses there are three candidates, address_ first, and two changes left.
void HttpClientChannel::add(std::shared_ptr<HttpTask> task, HttpClientRequest request) {
    if (candidates_.empty() || (!line_ && !request.otherAddresses.empty())) {
        candidates_ = request.otherAddresses;
        changesLeft_ = candidates_.size();
        candidates_.insert(candidates_.begin(), address_);
    }
    jobs_.push_back({std::move(task), std::move(request), {.fetchStart = queue->engine.now()}});
    advance();
}

void HttpClientChannel::cancel(const std::shared_ptr<HttpTask>& task) {
    const auto job = std::ranges::find(jobs_, task, &Job::task);
    if (job == jobs_.end()) return;
    // A request that has begun to leave cannot be taken back, so its connection goes too. An
    // unfinished connection goes with its last job, because secured() and established() need a job
    // in front. The cancelled job is erased first, so endLine() does not complete it.
    const bool onTheWire = job->stage != Stage::waiting;
    jobs_.erase(job);
    if (onTheWire || (jobs_.empty() && line_ && !line_->established)) endLine(makeUrlError(urlError::connectionLost));
}

void HttpClientChannel::close() {
    if (line_ && line_->established) line_->stream->finish();
    failAll(makeUrlError(urlError::cancelled));
}

void HttpClientChannel::advance() {
    // An idle connection stays open, with no timeout running.
    if (jobs_.empty()) return inactivity_.cancel();
    if (!line_) return connect();
    if (line_->established) writeNext();
}

void HttpClientChannel::connect() {
    // Replacing the line voids the callbacks guarded by the old one. It must exist before
    // whileLineLasts(), which uses its lifetime.
    line_ = std::make_unique<Line>();
    line_->connecting.emplace(Network::current(), candidates_, options_.route, queue,
                              whileLineLasts(&HttpClientChannel::connected));
    noteActivity();
}

void HttpClientChannel::connected(Result<NetworkConnection> connection, std::size_t place) {
    if (const Error& error = connection.error()) {
        if (!options_.waitsForConnectivity || !lacksConnectivity(error))
            return failAll(makeUrlError(
                error.domain == hostLookupErrorDomain ? urlError::cannotFindHost : urlError::cannotConnect, error));
        // The pause does not count as inactivity; connect() arms the timer again. The failed line
        // stays until then, which keeps advance() from connecting early.
        inactivity_.cancel();
        queue->after(connectivityPause, whileLineLasts(&HttpClientChannel::connect));
        return;
    }
    // The address that answered moves to the front, where established() keeps it and
    // handshakeStalled() finds it.
    std::swap(candidates_.front(), candidates_[place]);
    if (changesLeft_ > 0) handshakeWait_.arm(handshakePatience);
    line_->local = connection->local;
    line_->remote = connection->remote;
    const bool isPlain = scheme_ == HttpUrl::Scheme::http;
    line_->stream = isPlain ? std::move(connection->stream) : secured(std::move(connection->stream));
    Stream& stream = *line_->stream;
    // The channel owns the stream, so a strong reference here would be a cycle. Once the channel
    // is gone, all input is reported as taken.
    stream.received = [weak = weak_from_this()](std::string_view input) {
        const auto self = weak.lock();
        return self ? self->take(input) : input.size();
    };
    stream.ended = whileLineLasts(&HttpClientChannel::streamEnded);
    stream.closed = whileLineLasts(&HttpClientChannel::streamClosed);
    stream.start(queue);
    noteActivity();
    if (isPlain) established();
}

std::unique_ptr<Stream> HttpClientChannel::secured(std::unique_ptr<Stream> plain) {
    jobs_.front().timing.secureConnectionStart = queue->engine.now();
    return TlsStream::connect(std::move(plain), {.versionMax = options_.tlsVersionMax,
                                                 .serverName = isName(address_) ? address_.host : "",
                                                 .questionQueue = clientQueue_,
                                                 .trust = options_.trust,
                                                 .identity = options_.identity,
                                                 .established = whileLineLasts(&HttpClientChannel::established)})
        .stream;
}

// No byte of a request has left yet. The address is not given up, for it may only be slow.
void HttpClientChannel::handshakeStalled() {
    // The stalled address goes to the back: A, B, C becomes B, C, A. With no changes left the
    // timer is not armed, and the last handshake may take as long as inactivity_ permits.
    --changesLeft_;
    std::rotate(candidates_.begin(), candidates_.begin() + 1, candidates_.end());
    connect();
}

void HttpClientChannel::established() {
    handshakeWait_.cancel();
    changesLeft_ = 0;
    candidates_.resize(1);
    line_->established = true;
    // The job that saw the handshake begin may have been cancelled since; the one now in front
    // then has no start, and gets no end.
    if (HttpTiming& timing = jobs_.front().timing; timing.secureConnectionStart)
        timing.secureConnectionEnd = queue->engine.now();
    advance();
}

void HttpClientChannel::streamEnded() {
    // The end of the connection can be what completes a body, so the parser hears of it before it
    // is asked whether it is done.
    if (line_->parser) line_->parser->endInput();
    line_->parser && line_->parser->done() ? responseEnded() : streamClosed({});
}

void HttpClientChannel::streamClosed(const Error& cause) {
    Error error = makeUrlError(urlError::connectionLost, cause);
    if (cause.is(posix::domain, posix::connectionReset)) error = cause;
    if (cause.domain == tlsErrorDomain)
        error = makeUrlError(
            cause.code == tlsError::untrusted ? urlError::serverCertificateUntrusted : urlError::secureConnectionFailed,
            cause);
    // Before the connection is established all jobs fail. endLine() alone would keep the waiting
    // ones and connect again at once, over and over.
    line_->established ? endLine(error) : failAll(error);
}

void HttpClientChannel::complete(const Job& job, const Error& error) {
    HttpTiming timing = job.timing;
    timing.responseEnd = queue->engine.now();
    clientQueue_->async([task = job.task, timing, error] { task->completed(timing, error); });
}

// The jobs on the wire fail; the others get a new connection.
void HttpClientChannel::endLine(const Error& error) {
    // The line goes first, so that none of its callbacks can reach the jobs handled below.
    line_.reset();
    continueWait_.cancel();
    handshakeWait_.cancel();
    for (; !jobs_.empty() && jobs_.front().stage != Stage::waiting; jobs_.pop_front()) complete(jobs_.front(), error);
    advance();
}

void HttpClientChannel::failAll(const Error& error) {
    // The jobs are taken out before endLine() runs, so its advance() finds none and opens no new
    // connection.
    for (const Job& job : std::exchange(jobs_, {})) complete(job, error);
    endLine(error);
}

void HttpClientChannel::noteActivity() {
    inactivity_.armAt(later(queue->engine.now(), options_.requestTimeout), shared_from_this());
}
