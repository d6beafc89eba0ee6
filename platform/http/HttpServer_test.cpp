/*
 * Plays raw HTTP clients against a server on a virtual clock and compares both sides: the bytes a
 * client hears and the lines the server's callbacks write down. A test starts the server, lets a
 * peer connect and speak, answers through the fixture, and checks `heard` and takeTold(). Answers
 * go to the connection opened last, so a test with several finishes with one before it answers on
 * the next.
 */
#include "platform/http/HttpTestWorld.h"
#include "platform/tls/TlsStream.h"

namespace {

// A client that writes whatever the test wants.
struct Peer {
    void say(std::string_view text) { stream->write(toBytes(text)); }

    std::unique_ptr<Stream> stream;
    std::string heard;  // "<end>" and "<reset>" stand for what they say
    bool reads = true;
};

const std::string ask = "POST /Ask HTTP/1.1\r\nContent-Length: 3\r\n\r\nask";
const std::string uploadHead = "POST /Upload HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n";
// The size is hexadecimal: 10000 stands for 0x10000, or 65536 bytes, so 16 such chunks carry 1
// MiB.
const std::string chunk = "10000\r\n" + std::string(0x10000, 'u') + "\r\n", lastChunk = "0\r\n\r\n";
const std::string emptyOk = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";

struct HttpServers : HttpTestWorld {
    enum class Tls { no, yes };

    // The connect callback holds `tls` by reference, so it has to run before this returns;
    // advance(0s) is there for that.
    Peer& connect(Tls tls = Tls::yes) {
        Peer& peer = peers.emplace_back();
        const Subscription attempt =
            network.host(peerHost)->connect({"there", port}, {}, here.mainQueue, [&](Result<NetworkConnection> made) {
                peer.stream = std::move(made->stream);
                if (tls == Tls::yes)
                    peer.stream =
                        TlsStream::connect(std::move(peer.stream), {.trust = [](auto) { return true; }}).stream;
                peer.stream->received = [&peer](std::string_view input) {
                    if (peer.reads) peer.heard += input;
                    return peer.reads ? input.size() : 0;
                };
                peer.stream->ended = [&peer] { peer.heard += "<end>"; };
                peer.stream->closed = [&peer](Error error) { peer.heard += error ? "<reset>" : ""; };
                peer.stream->start(here.mainQueue);
            });
        engine.advance(0s);
        return peer;
    }

    Peer& connectAndSay(std::string_view text) {
        Peer& peer = connect();
        peer.say(text);
        engine.runUntilIdle();
        return peer;
    }

    std::string peerHost = "here";
    // A deque leaves its elements in place when it grows at the end; the streams' callbacks and
    // the tests keep references to them.
    std::deque<Peer> peers;
};

TEST_F(HttpServers, DeliverOneRequestAheadAndAnswerInTheOrderOfTheRequests) {
    schedules = false;
    serve();
    Peer& peer = connectAndSay(ask + uploadHead + "2\r\nup\r\n" + lastChunk + "GET /Third?x HTTP/1.1\r\n\r\n");
    EXPECT_EQ(takeTold(), Lines{});
    run(there, [&] { connection->schedule(); });
    // /Third has been said too, but is held back while two requests are open.
    EXPECT_EQ(takeTold(), (Lines{"request /Ask", "request /Upload"}));
    EXPECT_EQ(bodyOf("/Ask") + bodyOf("/Upload"), "askup");

    respond("/Upload", 100);
    respond("/Upload", 200, "two", {{"Connection", "close"}});
    // Both answers to /Upload wait for the one to /Ask, and 200 s is still within the 300 s that
    // an unanswered request gets.
    engine.advance(200s);
    EXPECT_EQ(peer.heard, "");
    respond("/Ask", 200);
    // Answering /Ask releases all three in order. The last one closes the connection, so /Third is
    // never told of.
    EXPECT_EQ(peer.heard, emptyOk + "HTTP/1.1 100 Continue\r\n\r\n" +
                              "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: 3\r\n\r\ntwo<end>");
    EXPECT_EQ(takeTold(), (Lines{"sent /Ask 200", "sent /Upload 100", "sent /Upload 200", "closed"}));
}

TEST_F(HttpServers, GoOnWithTheThirdRequestAndAfterTheListenerHasGone) {
    serve();
    Peer& peer = connectAndSay(ask + "GET /Second HTTP/1.1\r\n\r\nGET /Third HTTP/1.1\r\nConnection: close\r\n\r\n");
    run(there, [&] { server.reset(); });
    // /Third comes once the answer to /Ask has made room. /Second is answered twice: the repeat
    // fails, and the connection goes on.
    for (const char* path : {"/Ask", "/Second", "/Second", "/Third"}) respond(path, 200);
    EXPECT_EQ(takeTold(),
              (Lines{"request /Ask", "request /Second", "server invalidated", "sent /Ask 200", "request /Third",
                     "sent /Second 200", "failed /Second 200", "sent /Third 200", "closed"}));
    EXPECT_TRUE(peer.heard.ends_with("Connection: close\r\nContent-Length: 0\r\n\r\n<end>"));
}

TEST_F(HttpServers, HoldAnUploadBackUntilItIsRead) {
    serve();
    Peer& peer = connectAndSay(uploadHead);
    for (int count = 0; count < 64; ++count) peer.say(chunk);
    peer.say(lastChunk);
    engine.runUntilIdle();
    // 64 chunks make 4 MiB, and more than 3 MiB must still wait at the peer while nobody reads.
    // Reading then sets the rest moving.
    EXPECT_GT(peer.stream->unsent(), 3u << 20);
    EXPECT_TRUE(bodyOf("/Upload") == std::string(4 << 20, 'u'));
}

TEST_F(HttpServers, KeepNoRoomForTheFramingOfAWaitingBody) {
    serve();
    std::string padded;
    // Each round puts 247 bytes on the wire for one byte of body, 98800 for 400. A block that kept
    // room for them would fail the check below.
    for (int count = 0; count < 400; ++count) padded += "1;" + std::string(240, 'x') + "\r\nu\r\n";
    connectAndSay(uploadHead + padded);
    const Bytes block = **requests["/Upload"]->body->tryRead();
    EXPECT_LE(block.capacity(), 2 * block.size());
}

TEST_F(HttpServers, LetARefusalArriveWhileThePeerStillUploads) {
    serve();
    Peer& peer = connectAndSay(uploadHead + chunk + chunk + chunk + chunk);
    respond("/Upload", 507);
    EXPECT_EQ(peer.heard, "HTTP/1.1 507 Insufficient Storage\r\nConnection: close\r\nContent-Length: 0\r\n\r\n<end>");
    EXPECT_EQ(takeTold(), (Lines{"request /Upload", "sent /Upload 507", "closed"}));
    EXPECT_EQ(bodyOf("/Upload"), "error 89");

    const Instant refused = engine.now();
    while (engine.now() < refused + 60s && peer.stream->write(toBytes(chunk))) engine.advance(4s);
    // The chunk offered at 28 s is still taken and the one at 32 s is not: the server bears the
    // rest of the upload for a while. The 60 s merely bound the loop.
    EXPECT_EQ(engine.now() - refused, 32s);
}

TEST_F(HttpServers, EndWithTheAnswerThatIsToBeTheLast) {
    serve();
    for (const auto then : {HttpServerConnection::Then::goOn, HttpServerConnection::Then::end}) {
        Peer& peer = connectAndSay(ask + uploadHead + (then == HttpServerConnection::Then::end ? lastChunk : chunk));
        told.clear();
        // Two ways to one outcome. With `goOn`, invalidate() comes before the answer to the
        // unfinished /Upload, which therefore fails. With `end`, that answer is already queued
        // behind the one to /Ask and fails because /Ask's is the last.
        run(there, [&] {
            if (then == HttpServerConnection::Then::end) connection->respond(requests["/Upload"], 200);
            connection->respond(requests["/Ask"], 401, {}, {}, then);
            connection->invalidate();
            if (then == HttpServerConnection::Then::goOn) connection->respond(requests["/Upload"], 200);
        });
        EXPECT_EQ(peer.heard, "HTTP/1.1 401 Unauthorized\r\nContent-Length: 0\r\n\r\n<end>");
        EXPECT_EQ(takeTold(), (Lines{"sent /Ask 401", "failed /Upload 200", "closed"}));
    }
}

TEST_F(HttpServers, NoticeAPeerThatLeavesEvenWhileReadingIsPaused) {
    serve();
    // One chunk or five, 64 or 320 KiB, none of it read. An answer given after the end still gets
    // its `failed`, here behind "closed".
    for (const std::string& body : {chunk, chunk + chunk + chunk + chunk + chunk}) {
        connectAndSay(ask + uploadHead + body).stream->close();
        engine.runUntilIdle();
        respond("/Ask", 200);
        EXPECT_EQ(takeTold(), (Lines{"request /Ask", "request /Upload", "closed", "failed /Ask 200"}));
        EXPECT_EQ(bodyOf("/Upload"), "error 53");
    }
}

TEST_F(HttpServers, RefuseWhatIsMalformedOrTooLong) {
    serve();
    Peer& peer = connectAndSay(ask + "nonsense\r\n\r\n");
    EXPECT_EQ(bodyOf("/Ask", 2), "error 27");
    respond("/Ask", 200);
    EXPECT_EQ(peer.heard, emptyOk + "HTTP/1.1 400 Bad Request\r\nConnection: close\r\nContent-Length: 0\r\n\r\n<end>");
    EXPECT_EQ(takeTold(), (Lines{"request /Ask", "sent /Ask 200", "closed"}));

    // This head was good and its request delivered, so the fault shows as the body's error and the
    // user still answers. The `ask` behind it becomes no request, since nobody can tell where the
    // body ends.
    connectAndSay(uploadHead + "no size\r\n" + ask);
    EXPECT_EQ(bodyOf("/Upload"), "error 94");
    respond("/Upload", 500);
    EXPECT_EQ(takeTold(), (Lines{"request /Upload", "sent /Upload 500", "closed"}));

    connect(Tls::no).say(ask);
    engine.runUntilIdle();
    EXPECT_EQ(takeTold(), (Lines{"TLS 1", "closed"}));
}

TEST_F(HttpServers, GiveEachPhaseItsTime) {
    serve();
    const struct {
        const char* name;
        Task begin;
        Duration lasts;
        Lines told;
    } cases[] = {
        {"no handshake", [&] { connect(Tls::no); }, 20s, {}},
        {"a head that trickles",
         [&] {
             Peer& peer = connectAndSay("POST");
             // The second piece at 15 s must not start the time anew: the end comes at 20 s, not
             // at 35 s.
             here.mainQueue->after(15s, [&peer] { peer.say(" /"); });
         },
         20s,
         {}},
        {"an unanswered request", [&] { connectAndSay(ask); }, 300s, {"request /Ask"}},
        {"an answer that is not read",
         [&] {
             connectAndSay(ask).reads = false;
             respond("/Ask", 200, std::string(1 << 20, 'a'));
         },
         20s,
         {"request /Ask", "failed /Ask 200"}},
    };
    for (auto c : cases) {
        SCOPED_TRACE(c.name);
        const Instant began = engine.now();
        c.begin();
        // takeTold() below empties `told`, so the "closed" of one case cannot end the wait of the
        // next.
        engine.advanceUntil([&] { return !told.empty() && told.back() == "closed"; }, 1h);
        EXPECT_EQ(engine.now() - began, c.lasts);
        c.told.insert(c.told.end(), {"POSIX 60", "closed"});
        EXPECT_EQ(takeTold(), c.told);
    }
}

TEST_F(HttpServers, MakeRoomAtTheCostOfTheAddressThatHoldsMost) {
    serve({.port = port, .connectionsMax = 4, .connectionsOfAnAddressMax = 3});
    const struct {
        const char* from;
        bool asks, wanted;
        // In the fourth row `a` already has three open, so its silent third goes: "++-+". In the
        // eighth all four places are taken and `a` holds three, all wanted, so its oldest goes:
        // "---++-++".
        const char* open;  // afterwards, one sign for each so far
    } steps[] = {
        {"a", true, true, "+"},          {"a", true, false, "++"},
        {"a", false, false, "+++"},      {"a", true, true, "++-+"},         // beyond its share: the silent one
        {"a", true, true, "+--++"},                                         // then the oldest that is not wanted
        {"a", false, false, "+--++-"},                                      // then the newcomer
        {"b", false, false, "+--++-+"},  {"c", true, false, "---++-++"},    // full
        {"d", true, false, "----+-+++"}, {"e", true, false, "----+--+++"},  // among equals the silent one
    };
    for (const auto& step : steps) {
        peerHost = step.from;
        step.asks ? connectAndSay(ask) : connect();
        if (step.wanted) run(there, [&] { connection->markWanted(); });
        std::string open;
        // Nobody answers in this test, so a peer that has heard something has heard its connection
        // end.
        for (const Peer& peer : peers) open += peer.heard.empty() ? '+' : '-';
        EXPECT_EQ(open, step.open);
    }
}

TEST_F(HttpServers, TellThatTheirPortIsTaken) {
    serve({.interface = "zplk0"});
    // Moved out because serve() assigns to `server`, which would destroy the first one and free
    // its port.
    const auto first = std::move(server);
    serve({.port = first->port().value()});
    EXPECT_EQ(server->port(), std::nullopt);
    EXPECT_EQ(takeTold(), Lines{"HTTPServer 1002"});
}

}  // namespace
