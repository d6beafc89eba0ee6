#include "tests/http-peer/PeerClient.h"

#include <fcntl.h>

#include <cstdio>

#include "platform/http/HttpClient.h"
#include "platform/queues/Program.h"
#include "platform/values/Files.h"

namespace {

constexpr std::size_t blockSize = 128 << 10, streamCapacity = 8 * blockSize;
constexpr int usualTimeoutSeconds = 60;

Result<void> copyFile(const Path& path, BoundPair& stream) {
    const Descriptor file = TRY(openFile(path, O_RDONLY));
    while (true) {
        Bytes block(blockSize);
        const ssize_t size = read(file.get(), block.data(), block.size());
        if (size < 0) return errnoError(errno, path.native());
        if (size == 0) return {};
        block.resize(size);
        TRY(stream.write(std::move(block)));
    }
}

Result<HttpClientRequest> makeRequest(const PeerOptions& options, const std::string& url, const std::string& body) {
    const std::optional<HttpUrl> parsed = HttpUrl::parse(url);
    if (!parsed) return posixError(posix::invalidArgument, "not an HTTPS URL: " + url);
    HttpClientRequest request{.method = options.has("--put") ? "PUT" : "POST", .url = *parsed};
    if (!body.starts_with('@')) {
        request.body = toBytes(body);
        return request;
    }
    if (options.has("--expect")) request.headers.add("Expect", "100-continue");
    Program& program = Program::current();
    request.bodyStream = std::make_shared<BoundPair>(program.engine, streamCapacity);
    program.background(
        [path = body.substr(1), stream = request.bodyStream] { stream->closeWriter(copyFile(path, *stream).error()); });
    return request;
}

struct Outcome {
    std::size_t open = 0;
    bool failed = false;
};

HttpTaskEvents printingEvents() {
    const auto outcome = Program::current().shared<Outcome>();
    ++outcome->open;
    return {.head =
                [](const HttpResponseHead& head) {
                    std::printf("status %d\n", head.status);
                    return true;
                },
            .data = [](Bytes data) { std::fwrite(data.data(), 1, data.size(), stdout); },
            .done =
                [outcome](Error error) {
                    if (error) std::printf("error %s %s\n", error.domain.c_str(), std::to_string(error.code).c_str());
                    std::fflush(stdout);
                    outcome->failed |= bool(error);
                    if (--outcome->open == 0) Program::current().exit(outcome->failed);
                }};
}

}  // namespace

Result<void> startPeerClient(const PeerOptions& options) {
    if (options.words.empty() || options.words.size() % 2 != 0)
        return posixError(posix::invalidArgument, "each URL needs a body");
    Program& program = Program::current();
    HttpClientOptions clientOptions{
        .tlsVersionMax = TlsVersion::v1_2,
        .pipelining = options.has("--pipeline"),
        .requestTimeout = std::chrono::seconds(options.number("--timeout", usualTimeoutSeconds)),
        .trust = [](const CertificateChain&) { return true; },
        .identity = [identity = TRY(options.identity())] { return identity; }};
    if (options.has("--anchor")) {
        const Bytes pem = TRY(readFile(options.text("--anchor")));
        const Certificate anchor = TRY(Certificate::fromPem(asText(pem)));
        clientOptions.trust = [anchor, &program](const CertificateChain& chain) {
            return bool(verifyChain(chain, anchor, program.engine.wallTime()));
        };
    }

    const auto client = std::make_shared<HttpClient>(program.mainQueue, std::move(clientOptions));
    program.publish<HttpClient>(client);
    for (std::size_t index = 0; index < options.words.size(); index += 2) {
        HttpClientRequest request = TRY(makeRequest(options, options.words[index], options.words[index + 1]));
        client->send(std::move(request), printingEvents());
    }
    return {};
}
