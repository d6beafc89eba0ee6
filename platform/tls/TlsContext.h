#pragma once

#include "platform/crypto/Certificate.h"

struct ssl_ctx_st;

inline constexpr std::string_view tlsErrorDomain = "TLS";
namespace tlsError {
enum Code { protocol = 1, untrusted = 2 };
}

enum class TlsVersion { v1_2, v1_3 };

// What the TLS connections of one side have in common. The least version is 1.2. Sessions are never resumed, because
// a resumed one comes without the peer's chain. Cheap to copy; for any thread.
class TlsContext {
public:
    // Shows the identity's chain. Asks for the client's, and goes on with any or none: judge it after the handshake.
    static Result<TlsContext> server(const SigningIdentity& identity);
    static TlsContext client(TlsVersion versionMax);

    ssl_ctx_st* native() const { return context_.get(); }

private:
    explicit TlsContext(ssl_ctx_st* owned);

    std::shared_ptr<ssl_ctx_st> context_;
};
