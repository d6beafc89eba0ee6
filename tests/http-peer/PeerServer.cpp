#include "tests/http-peer/PeerServer.h"

#include <fcntl.h>

#include <cstdio>

#include "platform/http/HttpServer.h"
#include "platform/queues/Program.h"
#include "platform/values/Files.h"
#include "platform/values/Text.h"

namespace {

constexpr std::size_t countedBodyMax = 1 << 20;

// Writes the body to the file, blocking, and answers its size.
Result<std::size_t> save(BoundPair& body, const Path& path) {
    const Descriptor file = TRY(openFile(path, O_WRONLY | O_CREAT | O_TRUNC));
    for (std::size_t size = 0;;) {
        const Bytes block = TRY(body.read());
        if (block.empty()) return size;
        TRY(writeAll(file.get(), block));
        size += block.size();
    }
}

// One request, whose path says what to do with it.
struct Exchange {
    void begin(const Path& saveTo) const {
        if (wishes.has("--refuse")) return answer(status, status == httpStatus::expectationFailed ? Bytes{0} : Bytes());
        if (request->headers.expectsContinue()) connection->respond(request, httpStatus::proceed);

        const auto queue = Program::current().mainQueue;
        if (!wishes.has("--save"))
            return request->readBody(countedBodyMax, queue, [*this](Result<Bytes> body) {
                bodyRead(body ? Result<std::size_t>(body->size()) : body.error());
            });
        queue->program.background(
            [*this, queue, saveTo] { queue->async([*this, size = save(*request->body, saveTo)] { bodyRead(size); }); });
    }

    void bodyRead(const Result<std::size_t>& size) const {
        if (!size) return answer(httpStatus::internalError, {});
        std::string text = std::to_string(*size) + " bytes";
        for (const Certificate& certificate : connection->peerChain())
            text += ", " + certificate.commonName().value_or("nameless");
        answer(status, toBytes(text + "\n"));
    }

    void answer(int finalStatus, const Bytes& body) const {
        const Task send = [*this, finalStatus, body] { connection->respond(request, finalStatus, {}, body); };
        const std::chrono::milliseconds delay(wishes.number("--delay", 0));
        delay > 0ms ? void(Program::current().mainQueue->after(delay, send)) : send();
    }

    std::shared_ptr<HttpServerConnection> connection;
    HttpServerConnection::Request request;
    PeerOptions wishes{split(request->path(), '/')};
    int status = wishes.number("--status", httpStatus::ok);
};

}  // namespace

Result<void> startPeerServer(const PeerOptions& options) {
    const Path saveTo = options.has("--file") ? options.text("--file") : "/dev/null";
    const auto serve = [saveTo](const std::shared_ptr<HttpServerConnection>& connection) {
        connection->request = [saveTo, weak = std::weak_ptr(connection)](HttpServerConnection::Request request) {
            Exchange{weak.lock(), std::move(request)}.begin(saveTo);
        };
        connection->schedule();
    };
    const HttpServerOptions serverOptions{.port = static_cast<std::uint16_t>(options.number("--port", 0)),
                                          .interface = "lo",
                                          .identity = TRY(options.identity())};
    const auto server = std::make_shared<HttpServer>(serverOptions, HttpServerEvents{.opened = serve});
    if (!server->port()) return posixError(posix::addressNotAvailable, "cannot listen");
    Program::current().publish<HttpServer>(server);
    std::printf("port %d\n", *server->port());
    std::fflush(stdout);
    return {};
}
