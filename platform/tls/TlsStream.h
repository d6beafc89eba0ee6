#pragma once

#include "platform/crypto/SecureBytes.h"
#include "platform/streams/Stream.h"
#include "platform/tls/TlsContext.h"

struct TlsClientOptions {
    TlsVersion versionMax = TlsVersion::v1_3;
    std::string serverName;  // told to the server, unless empty

    // The two questions are asked on this queue, or else on the stream's. The handshake waits for each answer.
    std::shared_ptr<Queue> questionQueue;
    // The only check of the server's chain. Without it no server is trusted.
    std::function<bool(const CertificateChain&)> trust;
    // Optional. Asked only of a server that is trusted, and that wants a certificate.
    std::function<std::optional<SigningIdentity>()> identity;

    Task established;  // optional; on the stream's queue
};

// TLS over another stream, which is not started yet. What is written before the handshake has ended waits for it.
// A failure closes the stream with an error of tlsErrorDomain. Many peers close without TLS's own farewell, so that
// counts as an ordinary end too: the protocol above must know where its messages end. For any thread.
class TlsStream {
public:
    struct Layer {
        std::unique_ptr<Stream> stream;  // the plain bytes
        std::shared_ptr<TlsStream> tls;  // need not be kept
    };

    static Layer accept(std::unique_ptr<Stream> lower, const TlsContext& server, Task established = {});
    static Layer connect(std::unique_ptr<Stream> lower, TlsClientOptions options);
    static Layer connect(std::unique_ptr<Stream> lower, const TlsContext& withSecret, Task established);

    virtual ~TlsStream() = default;

    virtual bool established() const = 0;
    virtual CertificateChain peerChain() const = 0;  // leaf first; empty until established, or if there is none
    virtual SecureBytes exportKey(std::string_view label) const = 0;  // 32 bytes that both sides get, once established
    // On the stream's queue. What arrives from now on is dropped without being decrypted; `arrived` tells of it.
    virtual void discardInput(Task arrived) = 0;
};
