#pragma once

#include "platform/crypto/Certificate.h"
#include "platform/http/HttpMessage.h"
#include "platform/net/Network.h"
#include "platform/pipeline/BoundPair.h"

class HttpServerChannel;

// A request whose head has arrived.
struct HttpServerRequest {
    std::string method;
    std::string target;
    HttpHeaders headers;
    // Read it on any queue; the peer is held back while it is full. It ends with an error when it is malformed, when
    // the request is answered before it is complete, and, after the server's `closed`, when the connection was cut.
    std::shared_ptr<BoundPair> body;

    std::string path() const;  // without the query, and without scheme and host if it had them

    // Collects the body without blocking. More than `sizeMax` bytes give "file too large".
    void readBody(std::size_t sizeMax, std::shared_ptr<Queue> queue, std::function<void(Result<Bytes>)> done) const;
};

// One connection of an HttpServer, as its user sees it. Lives on the main queue, and lives on when its server is
// invalidated. The bytes are handled on a queue of its own.
//
// A request is delivered even while the one before is unanswered, once that one's body has arrived; no more than two
// are open. Answers leave in the order of the requests. A malformed head is answered 400 without the user's knowing.
// The connection ends when the peer hangs up or falls silent, and after an answer that has "Connection: close", which
// is added where the request had it or its body was not read to the end.
class HttpServerConnection : public std::enable_shared_from_this<HttpServerConnection> {
public:
    using Request = std::shared_ptr<const HttpServerRequest>;
    using Closed = std::function<void(std::shared_ptr<HttpServerConnection>)>;

    // With `end` an answer is the connection's last though it does not say so; those queued behind it fail.
    enum class Then { goOn, end };

    HttpServerConnection(NetworkAddress remote, Closed closed);

    // Never from inside a call; each is optional. They are kept for good, so hold their object, and this one, weakly.
    std::function<void(Request)> request;
    std::function<void(Request, int status)> sent;    // each respond() ends in one `sent`, in the order of the wire,
    std::function<void(Request, int status)> failed;  // or in one `failed`
    std::function<void(Error)> error;  // TLS failed or a time ran out; a peer that hangs up or resets is no error
    Task invalidated;                  // once, when the connection has ended, whoever ended it

    // How much of a body may wait for its reader. Before schedule().
    void setRequestBufferSize(std::size_t size) { requestBufferSize_ = size; }
    void schedule();  // reading starts here
    // 100 is interim; any other status is the request's one final answer. "Content-Length" is added.
    void respond(const Request& answered, int status, HttpHeaders headers = {}, Bytes body = {},
                 Then then = Then::goOn);
    // No more requests come. Answers whose turn has come still leave, and then the connection ends.
    void invalidate();
    void markWanted();  // it is the last to give way when the server is full

    // Leaf first, and not judged in any way; empty without a client certificate. Known from the first request on.
    const CertificateChain& peerChain() const { return peerChain_; }
    const NetworkAddress remote;

private:
    friend class HttpServer;
    friend class HttpServerChannel;
    using Answer = std::pair<Request, int>;

    void attach(const std::shared_ptr<HttpServerChannel>& channel);
    void onChannel(std::function<void(HttpServerChannel&)> task);
    void deliver(const Request& arrived);
    void answerLeft(const Answer& answer);
    void answerFailed(const Answer& answer);
    void end(const Error& cause);

    const std::shared_ptr<Queue> queue_;
    const Closed closed_;
    std::weak_ptr<HttpServerChannel> channel_;
    std::size_t requestBufferSize_ = 1 << 20;
    CertificateChain peerChain_;
    std::vector<Answer> underWay_;
    bool scheduled_ = false, invalidated_ = false, ended_ = false;
};
