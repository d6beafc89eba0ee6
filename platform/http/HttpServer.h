#pragma once

#include "platform/http/HttpServerConnection.h"
#include "platform/tls/TlsContext.h"

inline constexpr std::string_view httpServerErrorDomain = "HTTPServer";
namespace httpServerError {
enum Code { portTaken = 1002 };
}

struct HttpServerOptions {
    std::uint16_t port = 0;                   // 0: the system chooses
    std::string interface;                    // empty: all
    std::optional<SigningIdentity> identity;  // nothing: a throw-away, self-signed one
    Duration idleTimeout = 300s;              // without a byte in either direction
    Duration watchdogTimeout = 20s;           // for the handshake, a request's head, and an answer that cannot leave
    // One more ends a connection of the address that holds most, or of its own when that has its share: the oldest
    // that has not brought a whole request yet, else the oldest that is not marked as wanted. A wanted one gives way
    // only to an address that holds fewer; else the newcomer is turned away.
    std::size_t connectionsMax = 128, connectionsOfAnAddressMax = connectionsMax;
};

// All on the main queue, never from inside a call; each is optional. `closed` and `invalidated` also come after the
// server was invalidated or destroyed, so hold their object weakly.
struct HttpServerEvents {
    using Connection = std::shared_ptr<HttpServerConnection>;

    std::function<void(Connection)> opened;  // nothing is read yet
    std::function<void(Connection)> closed;  // once for each, whoever ended it, after all of its own callbacks
    std::function<void(Error)> error;        // it cannot listen
    Task invalidated;                        // once, after invalidate()
};

// Serves HTTP/1.1 over TLS on the program's Network, from its creation on. Lives on the main queue.
class HttpServer {
public:
    HttpServer(HttpServerOptions options, HttpServerEvents events);
    ~HttpServer() { invalidate(); }

    std::optional<std::uint16_t> port() const;  // nothing when it does not listen
    void invalidate();                          // stops accepting; open connections go on

private:
    struct Open {
        std::string address;
        std::weak_ptr<HttpServerChannel> channel;
    };

    Result<void> listen();
    void accept(NetworkConnection incoming);
    bool makeRoom(const std::string& address);

    const std::shared_ptr<Queue> queue_;
    const HttpServerOptions options_;
    const HttpServerEvents events_;
    std::optional<TlsContext> tls_;
    std::optional<Network::Listener> listener_;
    std::vector<Open> channels_;  // the oldest first
    bool invalidated_ = false;
    Lifetime lifetime_;
};
