#pragma once

#include "platform/crypto/SecureBytes.h"
#include "platform/tls/TlsContext.h"

struct bio_method_st;
struct ssl_st;
struct x509_store_ctx_st;

// One TLS connection as a machine: bytes in, bytes out, with no stream, queue or clock. A client's handshake stands
// still at each of its two questions until it is answered. For one thread at a time.
class TlsEngine {
public:
    enum class State { handshake, asksTrust, asksIdentity, open, ended, failed };

    explicit TlsEngine(const TlsContext& context, const std::string& serverName = {});
    TlsEngine(const TlsEngine&) = delete;
    ~TlsEngine();

    // Goes on with the handshake, and then fills `plain` as far as it can. Takes what it uses off `input`.
    std::size_t read(std::string_view& input, std::span<char> plain);
    void write(ByteView plain);  // once established
    void finish();
    Bytes takeOutput() { return std::exchange(output_, {}); }

    void answerTrust(bool trusted);
    void answerIdentity(const std::optional<SigningIdentity>& identity);

    State state() const { return state_; }
    bool established() const { return established_; }
    const Error& error() const { return error_; }
    // Leaf first. Only an established connection has proven that the peer holds the leaf's key.
    const CertificateChain& peerChain() const { return peerChain_; }

    SecureBytes exportKey(std::string_view label) const;  // 32 bytes that both sides get; none until established

    static int chainArrived(x509_store_ctx_st* check, void*);  // the library's callback

private:
    static const bio_method_st* transport();
    void stopped(int result);
    void fail();

    ssl_st* const ssl_;
    std::string_view input_;
    Bytes output_;
    State state_ = State::handshake;
    bool established_ = false, identityAnswered_ = false;
    std::optional<bool> trusted_;
    CertificateChain peerChain_;
    Error error_;
};
