#pragma once

#include "platform/crypto/Certificate.h"

struct ssl_ctx_st;

inline constexpr std::string_view tlsErrorDomain = "TLS";
namespace tlsError {
enum Code { protocol = 1, untrusted = 2 };
}

enum class TlsVersion { v1_2, v1_3 };
enum class TlsRole { client, server };

// What the TLS connections of one side have in common. The least version is 1.2. Sessions are never resumed, because
// a resumed one comes without the peer's chain. Cheap to copy; for any thread.
class TlsContext {
public:
    // Shows the identity's chain. Asks for the client's, and goes on with any or none: judge it after the handshake.
    static Result<TlsContext> server(const SigningIdentity& identity);
    static TlsContext client(TlsVersion versionMax);
    // With these two the handshake succeeds only when both sides have the same secret; the server is the first to know.
    // A PIN goes by SRP: each handshake tests one guess, and what a listener has heard lets him test none.
    static TlsContext withPin(TlsRole role, std::string_view pin);
    static TlsContext withSharedKey(TlsRole role, ByteView key);  // of 32 random bytes

    ssl_ctx_st* native() const { return context_.get(); }

private:
    explicit TlsContext(ssl_ctx_st* owned);
    static TlsContext withSecret(TlsRole role, ByteView secret, const char* cipher);

    std::shared_ptr<ssl_ctx_st> context_;
};
