/*
 * Runs TLS clients and servers against each other over an in-memory wire and checks what each side
 * hears, which events it gets and in which order. The fixture holds a client and a server, each
 * wrapped in a recorder that appends its stream's callbacks to strings, so a test can compare a
 * whole history as text. A test queues writes, runs the engine until it is idle, and then looks.
 * The last test puts plain OpenSSL in place of the client, to send what TlsStream itself has no
 * call for.
 */
#include "platform/tls/TlsStream.h"

#include <gtest/gtest.h>
#include <openssl/ssl.h>

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"
#include "platform/streams/MemoryStream.h"

namespace {

// The callbacks hold `this`, so an End has to stay where it is once started.
struct End {
    void start(TlsStream::Layer made, Program& program) {
        layer = std::move(made);
        layer.stream->received = [this](std::string_view input) {
            if (reads) heard += input;
            // The count tells the stream how much was taken. At 0 the bytes stay with the stream,
            // and resume() asks for them again.
            return reads ? input.size() : 0;
        };
        layer.stream->ended = [this] { events += "ended "; };
        layer.stream->gone = [this] { events += "gone "; };
        layer.stream->closed = [this](Error error) { events += "closed " + std::to_string(error.code); };
        layer.stream->start(program.makeQueue("end"));
    }
    Stream* operator->() const { return layer.stream.get(); }

    TlsStream::Layer layer;
    std::string heard, events;
    bool reads = true;
};

struct TlsStreams : testing::Test {
    // By default every chain is accepted, because the server's is self-signed and a client without
    // `trust` accepts none.
    void connect(TlsClientOptions options = {.trust = [](auto) { return true; }}) {
        MemoryWire::Ends ends = MemoryWire::connect(engine);
        wire = ends.wire;
        // Read before the move below empties the pointer. What is written here bypasses the
        // client's encryption.
        raw = ends.first.get();
        client.start(TlsStream::connect(std::move(ends.first), options), program);
        server.start(TlsStream::accept(std::move(ends.second), *TlsContext::server(identity)), program);
    }

    // The order matters: device, program and identity are each built from members above them, and
    // the two ends go first on destruction.
    VirtualEngine engine;
    Device device{engine, {}};
    Program program{device, "test"};
    const SigningIdentity identity = SigningIdentity::selfSigned("server", engine.wallTime());
    std::shared_ptr<MemoryWire> wire;
    Stream* raw = nullptr;  // below the client
    End client, server;
};

TEST_F(TlsStreams, CarryBytesWithBackPressureAndHalfClose) {
    // 2 MiB is more than the layers between the two ends take in while the server reads nothing,
    // so the barrier below cannot be reached yet.
    const Bytes data = device.random.bytes(2 << 20);
    bool left = false;
    server.reads = false;
    connect();
    client->write(data);
    client->barrier([&] { left = true; });
    client->finish();
    engine.runUntilIdle();
    EXPECT_FALSE(left);
    // Back pressure holds up the data but not the handshake, so the chain is known by now.
    EXPECT_EQ(client.layer.tls->peerChain(), identity.chain);
    EXPECT_EQ(server.layer.tls->peerChain(), CertificateChain());

    server.reads = true;
    server->resume();
    engine.runUntilIdle();
    EXPECT_TRUE(left && server.heard == asText(data));
    // The client has already finished its own direction, and the answer must still reach it.
    server->write(toBytes("answer"));
    server->finish();
    engine.runUntilIdle();
    EXPECT_EQ(client.heard, "answer");
    EXPECT_EQ(client.events + ", " + server.events, "ended closed 0, ended closed 0");
}

TEST_F(TlsStreams, ASecretConnectsOnlyThoseWhoShareIt) {
    using enum TlsRole;
    const Bytes key(32, 1), otherKey(32, 2);
    // Each row has one client and one server. The last two set a client that knows a secret
    // against a server that has only a certificate.
    const struct {
        const char* name;
        TlsContext ofClient, ofServer;
        bool connects;
    } cases[] = {
        {"the right PIN", TlsContext::withPin(client, "7315"), TlsContext::withPin(server, "7315"), true},
        {"a wrong PIN", TlsContext::withPin(client, "7316"), TlsContext::withPin(server, "7315"), false},
        {"the right key", TlsContext::withSharedKey(client, key), TlsContext::withSharedKey(server, key), true},
        {"a wrong key", TlsContext::withSharedKey(client, otherKey), TlsContext::withSharedKey(server, key), false},
        {"a certificate for a PIN", TlsContext::withPin(client, "7315"), *TlsContext::server(identity), false},
        {"a certificate for a key", TlsContext::withSharedKey(client, key), *TlsContext::server(identity), false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        int established = 0;
        End caller, called;
        MemoryWire::Ends ends = MemoryWire::connect(engine);
        caller.start(TlsStream::connect(std::move(ends.first), c.ofClient, [&] { ++established; }), program);
        called.start(TlsStream::accept(std::move(ends.second), c.ofServer, [&] { ++established; }), program);
        // Written before the handshake, so in the failing cases it must be held back and never
        // reach the other side.
        caller->write(toBytes("secret"));
        engine.runUntilIdle();
        // Both ends share the counter: 2 when the two are established, and 0 when neither is.
        EXPECT_EQ(established, c.connects ? 2 : 0);
        EXPECT_EQ(called.heard, c.connects ? "secret" : "");
        EXPECT_EQ(caller.layer.tls->exportKey("pairing").size(), c.connects ? 32u : 0u);
        // This holds for the failures too, where both keys are empty.
        EXPECT_EQ(caller.layer.tls->exportKey("pairing"), called.layer.tls->exportKey("pairing"));
    }
}

TEST_F(TlsStreams, TrustNobodyUnlessToldTo) {
    // Empty options have no `trust`, unlike the fixture's default.
    connect({});
    client->write(toBytes("secret"));
    engine.runUntilIdle();
    EXPECT_EQ(client.events + ", " + server.events, "closed 2, closed 1");
    EXPECT_EQ(server.heard, "");
    // The server did present a chain, but a refused one is not shown.
    EXPECT_EQ(client.layer.tls->peerChain(), CertificateChain());
}

TEST_F(TlsStreams, DeliverWhatCameBeforeAReset) {
    server.reads = false;
    connect();
    client->write(toBytes("last words"));
    engine.runUntilIdle();
    // The bytes have arrived but are still unread when the connection breaks. They must outlive
    // the break until the server reads again.
    wire->reset();
    engine.runUntilIdle();
    server.reads = true;
    server->resume();
    engine.runUntilIdle();
    EXPECT_EQ(server.heard, "last words");
    EXPECT_EQ(server.events, "gone closed 54");
}

TEST_F(TlsStreams, FailOnForgedBytes) {
    connect();
    engine.runUntilIdle();
    // The length 5 is given because the literal holds a zero byte, at which a plain C string would
    // end. The header's last two bytes, 0x0020, match the 32 bytes that follow.
    raw->write(toBytes(std::string("\x17\x03\x03\x00\x20", 5) + std::string(0x20, 'x')));
    engine.runUntilIdle();
    EXPECT_EQ(server.heard + server.events, "closed 1");
}

TEST_F(TlsStreams, LeaveAPeerThatAsksForNewKeysAndNeverReads) {
    MemoryWire::Ends ends = MemoryWire::connect(engine, {.window = 4096});
    server.start(TlsStream::accept(std::move(ends.second), *TlsContext::server(identity)), program);
    // OpenSSL does not insist on a valid chain by default, so this peer accepts the self-signed
    // one.
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context(SSL_CTX_new(TLS_client_method()), SSL_CTX_free);
    const std::unique_ptr<SSL, decltype(&SSL_free)> peer(SSL_new(context.get()), SSL_free);
    BIO *const in = BIO_new(BIO_s_mem()), *const out = BIO_new(BIO_s_mem());
    // The SSL object owns both BIOs from here on, so they are not freed separately.
    SSL_set_bio(peer.get(), in, out);
    SSL_set_connect_state(peer.get());
    bool reads = true;
    ends.first->received = [&](std::string_view input) -> std::size_t {
        return reads ? BIO_write(in, input.data(), static_cast<int>(input.size())) : 0;
    };
    ends.first->start(program.makeQueue("peer"));
    // Moves the peer on by one flight: OpenSSL writes into `out`, the wire carries that over, and
    // the server's answer lands in `in` for the next step.
    const auto step = [&] {
        SSL_do_handshake(peer.get());
        char* data = nullptr;
        const long size = BIO_get_mem_data(out, &data);
        ends.first->write(toBytes({data, static_cast<std::size_t>(size)}));
        // `data` points into the BIO's own memory, so the reset has to come after the write.
        static_cast<void>(BIO_reset(out));
        engine.runUntilIdle();
    };
    while (!SSL_is_init_finished(peer.get())) step();
    reads = false;
    // With the peer no longer reading, 1 MiB overfills the window of 4096 bytes, and the server's
    // answers to the requests below pile up behind it.
    server->write(Bytes(1 << 20));
    // At most 10 rounds of 1000 requests; the server has to give up within these 10000.
    for (int round = 0; round < 10 && server.events.empty(); ++round) {
        for (int request = 0; request < 1000; ++request) {
            SSL_key_update(peer.get(), SSL_KEY_UPDATE_REQUESTED);
            SSL_do_handshake(peer.get());
        }
        step();
    }
    EXPECT_EQ(server.events, "closed 55");
}

}  // namespace
