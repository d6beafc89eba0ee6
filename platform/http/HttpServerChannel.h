#pragma once

#include <atomic>
#include <deque>

#include "platform/http/HttpParser.h"
#include "platform/http/HttpServer.h"
#include "platform/queues/Timer.h"
#include "platform/tls/TlsStream.h"

// The half of a server's connection that reads requests and writes answers. Lives on a queue of its own, and tells
// its HttpServerConnection on the main queue. Its deadline keeps it alive until the stream is closed.
class HttpServerChannel : public std::enable_shared_from_this<HttpServerChannel> {
public:
    using Request = HttpServerConnection::Request;
    using Then = HttpServerConnection::Then;

    HttpServerChannel(std::shared_ptr<HttpServerConnection> connection, TlsStream::Layer layer,
                      const HttpServerOptions& options);
    ~HttpServerChannel();

    void start(std::size_t requestBufferSize);
    void respond(const Request& request, int status, HttpHeaders headers, const Bytes& body, Then then);
    void windDown();  // ends after the answers whose turn has come
    void abort(const Error& cause);
    void watchTime();

    bool isServing() const { return serving_; }  // it has brought a whole request and is still open; for any thread
    bool isWanted() const { return wanted_ && serving_; }
    void markWanted() { wanted_ = true; }

    const std::shared_ptr<Queue> queue;

private:
    enum class Phase {
        unread,
        reading,
        answering,  // no further request is taken
        windingDown,
        lingering,  // all is said; waits for the peer to close
        closed,
    };
    struct Answer {
        int status;
        Bytes bytes;
        bool closes = false;
    };
    // A request until its final answer has left.
    struct Exchange {
        Request request;  // none for a malformed one
        bool bodyArrived = false, answered = false;
        std::deque<Answer> answers;
    };

    std::size_t take(std::string_view input);
    bool takeHead(std::string_view& input);
    bool takeBody(std::string_view& input);
    void stopTaking();
    void queueAnswer(Exchange& exchange, int status, HttpHeaders headers, const Bytes& body, Then then);
    void sendAnswers();
    void answerLeft();
    void linger();
    void reportEnd(const Error& cause);
    void tell(std::function<void(HttpServerConnection&)> task);

    const std::shared_ptr<Queue> mainQueue_;
    const Duration idleTimeout_, watchdogTimeout_;
    std::shared_ptr<HttpServerConnection> connection_;  // until it was told of the end
    TlsStream::Layer layer_;
    std::size_t requestBufferSize_ = 0;
    Phase phase_ = Phase::unread;
    std::atomic<bool> serving_ = false, wanted_ = false;
    bool chainTold_ = false, peerEnded_ = false;

    HttpParser parser_{HttpParser::Kind::request};
    std::shared_ptr<BoundPair> arrivingBody_;
    std::deque<Exchange> exchanges_;

    Instant lastActivity_;
    std::optional<Instant> headBegan_, writeBlocked_, lingerBegan_;
    Timer deadline_;
};
