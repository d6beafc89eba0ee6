/*
 * Runs an HttpClient against a server in a simulated network, where time passes only as the engine
 * is advanced, so that waits of an hour cost nothing. Each test opens a client and starts requests
 * with ask(), send() or upload(). It then plays the server's part, mostly through respond(). What
 * the callbacks report is collected as lines in `heard`, whose order is checked as well as their
 * content.
 */
#include "platform/http/HttpClient.h"

#include "platform/http/HttpTestWorld.h"

namespace {

struct HttpClients : HttpTestWorld {
    void open(HttpClientOptions options = {}) {
        // Tests that are not about trust accept any certificate.
        if (!options.trust) options.trust = [](auto) { return true; };
        run(here, [&] { client = std::make_unique<HttpClient>(here.mainQueue, options); });
    }

    std::shared_ptr<HttpTask> send(const std::string& path, HttpClientRequest request, std::string host = "there") {
        request.url = {{host, port}, path};
        const auto note = [this, path](const std::string& what) { heard.push_back(path + " " + what); };
        std::shared_ptr<HttpTask> task;
        run(here, [&] {
            task = client->send(request, {.bodySent =
                                              [note](auto now, auto total, auto expected) {
                                                  // Holds for the first piece alone, so a body is
                                                  // noted once, however many pieces follow. A streamed
                                                  // body shows -1 as its expected size.
                                                  if (now == total) note("began " + std::to_string(expected));
                                              },
                                          .head =
                                              [note](const HttpResponseHead& head) {
                                                  note(std::to_string(head.status));
                                                  // Refusing a 500 lets a test see what becomes of a
                                                  // task whose head is not wanted.
                                                  return head.status != httpStatus::internalError;
                                              },
                                          .data = [this](Bytes data) { answers += asText(data); },
                                          .timing = [this](const HttpTiming& taken) { timing = taken; },
                                          .done = [note](Error error) { note("done " + std::to_string(error.code)); }});
        });
        // Runs what is due now without letting time pass.
        engine.advance(0s);
        return task;
    }

    std::shared_ptr<HttpTask> ask() { return send("/Ask", {.body = toBytes("ask")}); }

    // A writer that blocks, and ends with `end`.
    void upload(std::size_t blocks, HttpHeaders headers = {}, Error end = {}) {
        const auto stream = std::make_shared<BoundPair>(engine);
        // write() blocks when the pair is full, so the writer needs a thread of execution other
        // than the test's. `written` shows how far it got, in blocks of 64 KiB.
        here.background([=, this] {
            Error error;
            for (written = 0; written < blocks && !(error = stream->write(Bytes(1 << 16, 'u')).error());) ++written;
            stream->closeWriter(end);
            if (error) heard.push_back("writer failed");
        });
        send("/Upload", {.headers = headers, .bodyStream = stream});
    }

    // Empties the list, so each expectation covers just what came since the one before.
    Lines takeHeard() { return std::exchange(heard, {}); }
    void TearDown() override {
        run(here, [&] { client.reset(); });
    }

    const HttpHeaders expect{{"Expect", "100-continue"}};
    std::unique_ptr<HttpClient> client;
    Lines heard;
    std::string answers;
    HttpTiming timing;
    std::size_t written = 0;
};

TEST_F(HttpClients, ShowTheirCertificateOnlyToAServerTheyTrust) {
    const auto terms = [&](const char* name) { return CertificateTerms::lasting(name, engine.wallTime(), 1); };
    const auto issuer = CertificateAuthority::root(terms("root")).intermediate(terms("issuer"));
    const SigningIdentity anna = issuer.issueIdentity(terms("anna")), bert = issuer.issueIdentity(terms("bert"));
    serve({.port = port, .identity = bert});
    for (const TlsVersion version : {TlsVersion::v1_2, TlsVersion::v1_3})
        for (const bool trusted : {false, true}) {
            open({.tlsVersionMax = version,
                  .trust =
                      [&](const CertificateChain& chain) {
                          here.mainQueue->assertCurrent();
                          // Assigned rather than appended, which also drops the lines of the round
                          // before.
                          heard = {chain == bert.chain ? "bert" : "a stranger"};
                          return trusted;
                      },
                  .identity =
                      [&] {
                          heard.push_back("identity");
                          return anna;
                      }});
            ask();
            // A server that is not trusted ends the task with -1202 before the client is asked for
            // its identity.
            EXPECT_EQ(heard, (trusted ? Lines{"bert", "identity", "/Ask began 3"} : Lines{"bert", "/Ask done -1202"}));
            EXPECT_EQ(connection->peerChain(), trusted ? anna.chain : CertificateChain());
            // One request is erased if the server is trusted, none otherwise; this also clears the
            // way for the next round.
            EXPECT_EQ(requests.erase("/Ask"), trusted);
        }
}

TEST_F(HttpClients, KeepTheirConnectionAndWaitForContinue) {
    network.setLatency(10ms);
    serve();
    open({.route = {.requiredInterface = "zplk0"}, .headers = {{"User-Agent", "Test/1"}}});
    ask();
    upload(64, expect);
    // Shorter than the 3 s after which a body is sent without a go-ahead. The upload has not even
    // begun, as it waits for the answer to /Ask.
    engine.advance(1s);
    EXPECT_EQ(takeTold(), Lines{"request /Ask"});
    EXPECT_EQ(requests["/Ask"]->headers,
              (HttpHeaders{{"Host", "there:8770"}, {"User-Agent", "Test/1"}, {"Content-Length", "3"}}));
    // 3 MiB is more than the 1 MiB of unconfirmed data at which the channel pauses reading, so
    // this also covers going on after a pause.
    const std::string longAnswer(3 << 20, 'a');
    respond("/Ask", 200, longAnswer);
    engine.advance(1s);
    EXPECT_TRUE(answers == longAnswer);
    EXPECT_EQ(takeHeard(), (Lines{"/Ask began 3", "/Ask 200", "/Ask done 0"}));
    // At 10 ms each way, connecting takes one round trip of 20 ms and the handshake another.
    EXPECT_EQ(timing.secureConnectionStart.value() - timing.fetchStart, 20ms);
    EXPECT_EQ(timing.secureConnectionEnd.value() - timing.fetchStart, 40ms);
    EXPECT_EQ(timing.remote.value().scope, "zplk0");

    std::size_t arrived = 0;
    requests.at("/Upload")->readBody(8 << 20, there.mainQueue, [&](Result<Bytes> body) { arrived = body->size(); });
    respond("/Upload", 100);
    engine.advance(1s);
    // 64 blocks of 64 KiB make 4 MiB.
    EXPECT_EQ(arrived, 4u << 20);
    respond("/Upload", 204);
    engine.advance(1s);
    EXPECT_EQ(takeHeard(), (Lines{"/Upload began -1", "/Upload 204", "/Upload done 0"}));
    // Both requests went over the same connection, the second after the first was answered.
    EXPECT_EQ(network.connectionsMade(), 1);
}

TEST_F(HttpClients, SendTheBodyWhenNoContinueComesButNotAfterARefusal) {
    serve();
    open();
    upload(64, expect);
    respond("/Upload", 417);
    // No "began" line: the refusal came before any of the body had left. The writer fails because
    // nobody reads its stream any more.
    EXPECT_EQ(takeHeard(), (Lines{"/Upload 417", "/Upload done 0", "writer failed"}));

    upload(64, expect);
    engine.advance(3s);
    // The body has started after 3 s, but the server does not read it, so the writer is held up
    // well before its 64 blocks are taken.
    EXPECT_LT(written, 20u);
    respond("/Upload", 507);
    EXPECT_EQ(takeHeard(), (Lines{"/Upload began -1", "/Upload 507", "/Upload done 0", "writer failed"}));
}

TEST_F(HttpClients, PipelineAnUploadBehindAnUnansweredRequest) {
    serve();
    open({.pipelining = true});
    ask();
    upload(64);
    // The whole upload arrives while /Ask is still unanswered.
    EXPECT_EQ(bodyOf("/Upload").size(), 4u << 20);
    respond("/Upload", 200, "two");
    respond("/Ask", 200, "one");
    // The server answered /Upload first, yet responses on one connection come in the order of the
    // requests.
    EXPECT_EQ(answers, "onetwo");
    EXPECT_EQ(takeHeard(),
              (Lines{"/Ask began 3", "/Upload began -1", "/Ask 200", "/Ask done 0", "/Upload 200", "/Upload done 0"}));
}

TEST_F(HttpClients, SendAgainWhatTheServerDidNotTakeUnlessItWasStreamed) {
    serve();
    open({.pipelining = true});
    ask();
    send("/Second", {.method = "GET"});
    upload(1);
    // Tells the client that nothing behind /Ask will be handled on this connection.
    respond("/Ask", 200, "", {{"Connection", "close"}});
    engine.advance(0s);
    respond("/Second", 200);
    // /Second goes out again on a new connection. The block read from the upload's stream cannot
    // be read twice, so that task ends with -1021.
    EXPECT_EQ(takeHeard(), (Lines{"/Ask began 3", "/Upload began -1", "/Ask 200", "/Ask done 0", "/Upload done -1021",
                                  "/Second 200", "/Second done 0"}));
}

TEST_F(HttpClients, CutTheBodyWhenItsWriterFails) {
    serve();
    open();
    upload(1, {}, posixError(posix::inputOutput));
    EXPECT_EQ(takeHeard(), (Lines{"/Upload began -1", "/Upload done 5"}));
    // The server must see an error, not a shorter body that looks complete.
    EXPECT_EQ(bodyOf("/Upload"), "error 53");
}

TEST_F(HttpClients, EndEachTaskOnceWithTheReason) {
    serve();
    std::shared_ptr<HttpTask> task;
    const struct {
        const char* name;
        Task happens;
        Lines heard;
    } cases[] = {
        {"cancelled", [&] { run(here, [&] { task->cancel(), task->cancel(); }); }, {"/Ask done -999"}},
        {"client destroyed", [&] { run(here, [&] { client.reset(); }); }, {"/Ask done -999"}},
        {"head refused", [&] { respond("/Ask", 500, "unwanted"); }, {"/Ask 500", "/Ask done -999"}},
        {"closed", [&] { run(there, [&] { connection->invalidate(); }); }, {"/Ask done -1005"}},
        {"reset", [&] { network.resetConnections("there"); }, {"/Ask done 54"}},
        {"silent", [&] { engine.advance(1s); }, {"/Ask done -1001"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        open({.requestTimeout = 120s});
        task = ask();
        // One second short of the timeout, so the "silent" case needs just one more to end with
        // -1001.
        engine.advance(119s);
        EXPECT_EQ(takeHeard(), Lines{"/Ask began 3"});
        c.happens();
        // Lets everything still pending happen, so that a second completion would show up in
        // `heard`.
        engine.runUntilIdle();
        EXPECT_EQ(takeHeard(), c.heard);
        // The body behind the refused head is not handed on either.
        EXPECT_EQ(answers, "");
    }
}

TEST_F(HttpClients, FailAtOnceWithoutAServerOrWithAMalformedRequest) {
    open();
    ask();
    send("/Far", {}, "nowhere");
    send("/Bad", {.headers = {{"Name", "a\r\nInjected: b"}}});
    // In turn: nothing listens at the host, the host has no address, and a header value contains a
    // line break, which would start a field of its own.
    EXPECT_EQ(takeHeard(), (Lines{"/Ask done -1004", "/Far done -1003", "/Bad done -1000"}));
}

TEST_F(HttpClients, WaitForConnectivityUntilTheirTimeIsUp) {
    serve();
    network.setLinkUp("here", "lan0", false);
    open({.route = {.forbiddenInterface = "zplk0"}, .resourceTimeout = 1h, .waitsForConnectivity = true});
    ask();
    engine.advance(30min);
    send("/Later", {});
    engine.advance(30min);
    // /Ask has used up its hour. /Later, sent half an hour after it, still waits.
    EXPECT_EQ(takeHeard(), Lines{"/Ask done -1001"});
    network.setLinkUp("here", "lan0", true);
    // Longer than the 5 s pause between attempts, so at least one falls within it.
    engine.advance(10s);
    EXPECT_EQ(takeTold(), Lines{"request /Later"});
}

TEST_F(HttpClients, SendNothingInPlainTextUnlessTheyMay) {
    serve();
    open();
    run(here, [&] {
        client->send({.url = {{"there", port}, "/Ask", HttpUrl::Scheme::http}},
                     {.done = [this](Error error) { heard.push_back(std::to_string(error.code)); }});
    });
    EXPECT_EQ(takeHeard(), Lines{"-1000"});
    // The refusal comes before any connection is tried.
    EXPECT_EQ(network.connectionsMade(), 0);
}

}  // namespace
