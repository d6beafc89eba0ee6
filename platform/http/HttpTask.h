#pragma once

#include "platform/http/HttpMessage.h"
#include "platform/http/HttpUrl.h"
#include "platform/pipeline/BoundPair.h"
#include "platform/queues/Timer.h"

class HttpClientChannel;

// A task fails with one of these, with POSIX "connection reset", or with the error that ended its body stream.
inline constexpr std::string_view urlErrorDomain = "URLLoading";
namespace urlError {
enum Code {
    cancelled = -999,
    badRequest = -1000,  // its URL, method or headers cannot be written
    timedOut = -1001,
    cannotFindHost = -1003,
    cannotConnect = -1004,
    connectionLost = -1005,
    bodyStreamExhausted = -1021,  // it would have to be sent again
    secureConnectionFailed = -1200,
    serverCertificateUntrusted = -1202,
};
}
inline constexpr std::string_view networkingErrorDomain = "Networking";
namespace networkingError {
enum Code { cannotParseResponse = -1017, cannotParseBody = 303 };
}

Error makeUrlError(urlError::Code code, const Error& cause = {});

struct HttpClientRequest {
    std::string method = "POST";
    HttpUrl url;
    // Of the same host. Whichever connects first serves this request and all later ones to that URL's host.
    std::vector<NetworkAddress> otherAddresses;
    // The body's framing is added, and "Host" unless it is there. With "Expect: 100-continue" the body waits some
    // seconds for the server.
    HttpHeaders headers;
    Bytes body;
    // In place of `body`: sent in chunks as it is written. If it ends with an error, the server sees a cut body and the
    // task fails with that error. Its reading end is closed after the task's `done`.
    std::shared_ptr<BoundPair> bodyStream;
};

struct HttpResponseHead {
    int status = 0;
    HttpHeaders headers;
    NetworkAddress remote;
};

struct HttpTiming {
    Instant fetchStart, responseEnd;
    std::optional<Instant> secureConnectionStart, secureConnectionEnd;  // for the task that opened the connection
    std::optional<NetworkAddress> local, remote;
};

// On the client's queue, in this order, never from inside a call; each is optional. They are dropped after `done`.
struct HttpTaskEvents {
    static constexpr std::int64_t unknownSize = -1;

    std::function<void(std::int64_t now, std::int64_t total, std::int64_t expected)> bodySent;
    std::function<bool(const HttpResponseHead&)> head;  // the final one; false cancels
    std::function<void(Bytes)> data;
    std::function<void(const HttpTiming&)> timing;
    std::function<void(Error)> done;  // exactly once
};

// One request of an HttpClient, until it is done. Lives on the client's queue; it runs on whether it is kept or not.
class HttpTask : public std::enable_shared_from_this<HttpTask> {
public:
    HttpTask(std::shared_ptr<Queue> queue, HttpTaskEvents events, std::shared_ptr<BoundPair> bodyStream);
    ~HttpTask();

    // From now on only `done` comes, with "cancelled". If the request is on the wire, its connection ends with it.
    void cancel() { abandon(makeUrlError(urlError::cancelled)); }

private:
    friend class HttpClient;
    friend class HttpClientChannel;

    void start(std::weak_ptr<HttpClientChannel> channel, Duration resourceTimeout);
    void abandon(const Error& error);
    void bodySent(std::int64_t now, std::int64_t total, std::int64_t expected);
    void headArrived(const HttpResponseHead& head);
    void dataArrived(Bytes data);
    void completed(const HttpTiming& timing, const Error& error);
    void finish(const Error& error);

    const std::shared_ptr<Queue> queue_;
    const std::shared_ptr<BoundPair> bodyStream_;
    HttpTaskEvents events_;
    std::weak_ptr<HttpClientChannel> channel_;
    Timer resourceTimer_;
    bool over_ = false;
};
