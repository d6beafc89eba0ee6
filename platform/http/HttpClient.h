#pragma once

#include <map>

#include "platform/http/HttpTask.h"
#include "platform/tls/TlsContext.h"

struct HttpClientOptions {
    NetworkRoute route;
    TlsVersion tlsVersionMax = TlsVersion::v1_3;
    HttpHeaders headers;                 // added to every request
    bool pipelining = false;             // a request is written without waiting for the answer to the one before
    Duration requestTimeout = 60s;       // without a byte in either direction
    Duration resourceTimeout = forever;  // for a whole task
    bool waitsForConnectivity = false;   // tries again while there is no way to the host, in place of failing
    bool allowsPlainText = false;        // else a request to "http://" is a bad one

    // Both are asked on the client's queue for each new connection, before any byte of HTTP, and not once all its
    // tasks are cancelled. `trust` is the only check of the server, its name included; without it none is trusted.
    // A refusal gives "server certificate untrusted".
    std::function<bool(const CertificateChain&)> trust;
    // Optional; asked after that, if the server wants a certificate.
    std::function<std::optional<SigningIdentity>()> identity;
};

// Sends HTTP/1.1 requests on the program's Network: one connection for each host, kept open between
// requests, which go out in the order given. No proxy, cookies, cache or redirects. A request that the server may have
// acted on is never sent again. Lives on the queue it is given; the bytes are handled on others. Destroying it cancels
// its tasks, whose `done` still comes.
class HttpClient {
public:
    HttpClient(std::shared_ptr<Queue> queue, HttpClientOptions options);
    ~HttpClient();

    std::shared_ptr<HttpTask> send(HttpClientRequest request, HttpTaskEvents events);

private:
    std::shared_ptr<HttpClientChannel> channelTo(const HttpUrl& url);
    bool hasTasks() const;

    const std::shared_ptr<Queue> queue_;
    const HttpClientOptions options_;
    std::map<std::pair<NetworkAddress, HttpUrl::Scheme>, std::shared_ptr<HttpClientChannel>> channels_;
    std::vector<std::shared_ptr<HttpTask>> tasks_;
    Lifetime lifetime_;
};
