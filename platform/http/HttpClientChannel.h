#pragma once

#include <deque>

#include "platform/http/HttpClient.h"
#include "platform/http/HttpParser.h"
#include "platform/net/ConnectionRace.h"
#include "platform/queues/Timer.h"
#include "platform/tls/TlsStream.h"

// A client's line to one host: connects when there is something to send, writes the requests in their order and reads
// the answers. Lives on a queue of its own, and tells each HttpTask on the client's.
class HttpClientChannel : public std::enable_shared_from_this<HttpClientChannel> {
public:
    HttpClientChannel(NetworkAddress address, HttpUrl::Scheme scheme, HttpClientOptions options,
                      std::shared_ptr<Queue> clientQueue);

    void add(std::shared_ptr<HttpTask> task, HttpClientRequest request);
    void cancel(const std::shared_ptr<HttpTask>& task);
    void close();

    const std::shared_ptr<Queue> queue;

private:
    enum class Stage { waiting, awaitingContinue, sendingBody, sent };
    struct Job {
        std::shared_ptr<HttpTask> task;
        HttpClientRequest request;
        HttpTiming timing;
        Stage stage = Stage::waiting;
        std::size_t bodySent = 0;
    };
    // What lasts as long as one connection, from the attempt to make it.
    struct Line {
        std::optional<ConnectionRace> connecting;
        std::unique_ptr<Stream> stream;
        NetworkAddress local, remote;
        bool established = false, writing = false, reusable = true;
        std::optional<HttpParser> parser;
        std::size_t unconfirmedData = 0;  // given to the client's queue, and perhaps still waiting there
        Lifetime lifetime;
    };

    // Turns a member into a callback that does nothing once the present line has ended.
    template <class Member>
    auto whileLineLasts(Member member) {
        return weakly(this, line_->lifetime.guard(std::mem_fn(member)));
    }

    void connect();
    void connected(Result<NetworkConnection> connection, std::size_t place);
    void handshakeStalled();
    std::unique_ptr<Stream> secured(std::unique_ptr<Stream> plain);
    void established();
    void streamEnded();
    void streamClosed(const Error& error);

    void advance();
    Job* jobToWrite();
    void writeNext();
    void written();
    Bytes beginRequest(Job& job);
    Result<void> appendBody(Job& job, Bytes& output);
    void stopAwaitingContinue();

    std::size_t take(std::string_view input);
    bool takeHead(std::string_view& input);
    bool takeBody(std::string_view& input);
    void dataConfirmed();
    void responseEnded();

    void complete(const Job& job, const Error& error);
    void endLine(const Error& error);
    void failAll(const Error& error);
    void noteActivity();

    const NetworkAddress address_;
    std::vector<NetworkAddress> candidates_;  // the one that has connected last comes first
    std::size_t changesLeft_ = 0;             // to another candidate, when a handshake stalls
    const HttpUrl::Scheme scheme_;
    const HttpClientOptions options_;
    const std::shared_ptr<Queue> clientQueue_;
    std::deque<Job> jobs_;  // those on the wire come first
    std::unique_ptr<Line> line_;
    Timer inactivity_, continueWait_, handshakeWait_;
};
