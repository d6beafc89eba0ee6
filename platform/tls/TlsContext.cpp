/*
 * Builds the library contexts from which connections are made. The constructor sets what all of
 * them share, and sends certificate checks to TlsEngine; the factories then add an identity or a
 * highest version.
 */
#include "platform/tls/TlsContext.h"

#include <openssl/ssl.h>

#include "platform/crypto/OpenSsl.h"
#include "platform/tls/TlsEngine.h"

TlsContext::TlsContext(SSL_CTX* owned) : context_(owned, SSL_CTX_free) {
    CHECK(owned);
    SSL_CTX_set_min_proto_version(owned, TLS1_2_VERSION);
    SSL_CTX_set_options(owned, SSL_OP_NO_TICKET | SSL_OP_NO_RENEGOTIATION);
    SSL_CTX_set_session_cache_mode(owned, SSL_SESS_CACHE_OFF);
    SSL_CTX_set_num_tickets(owned, 0);
    // Keeps the library from completing the chain out of its own store, so the peer sees what
    // server() added and no more.
    SSL_CTX_set_mode(owned, SSL_MODE_NO_AUTO_CHAIN);
    // On a server this requests a certificate but does not insist on one.
    SSL_CTX_set_verify(owned, SSL_VERIFY_PEER, nullptr);
    SSL_CTX_set_cert_verify_callback(owned, TlsEngine::chainArrived, nullptr);
}

Result<TlsContext> TlsContext::server(const SigningIdentity& identity) {
    TlsContext context(SSL_CTX_new(TLS_server_method()));
    SSL_CTX* native = context.native();
    bool usable = SSL_CTX_use_cert_and_key(native, identity.certificate().native(), identity.key.native(), nullptr, 1);
    // The first entry is skipped as the leaf, set above; the chain must therefore not be empty.
    for (const Certificate& above : std::span(identity.chain).subspan(1))
        usable = usable && SSL_CTX_add1_chain_cert(native, above.native());
    if (!usable) return openssl::failure("server identity");
    return context;
}

TlsContext TlsContext::client(TlsVersion versionMax) {
    TlsContext context(SSL_CTX_new(TLS_client_method()));
    SSL_CTX_set_max_proto_version(context.native(), versionMax == TlsVersion::v1_2 ? TLS1_2_VERSION : TLS1_3_VERSION);
    return context;
}
