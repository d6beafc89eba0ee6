// The contexts in which both sides prove that they know the same secret, and neither shows a certificate.

#include <openssl/srp.h>
#include <openssl/ssl.h>

#include "platform/crypto/SecureBytes.h"
#include "platform/tls/TlsContext.h"
#include "platform/values/Check.h"

// The library still has no successor to its SRP functions.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"

namespace {

constexpr char peerName[] = "peer", srpGroup[] = "3072";
constexpr int srpGroupBits = 3072;

// Reserves one slot for the whole process, on first use. The library runs the deleter when a
// context is freed, so the secret lives exactly as long as its context.
int secretSlot() {
    static const int slot = SSL_CTX_get_ex_new_index(
        0, nullptr, nullptr, nullptr,
        [](void*, void* secret, CRYPTO_EX_DATA*, int, long, void*) { delete static_cast<SecureBytes*>(secret); });
    return slot;
}

// Only for connections whose context comes from withSecret(), which fills the slot; with another
// context the pointer would be null.
const SecureBytes& secretOf(const SSL* ssl) {
    return *static_cast<SecureBytes*>(SSL_CTX_get_ex_data(SSL_get_SSL_CTX(ssl), secretSlot()));
}

// Relies on the zero byte that withPin() appends. A shared key has none and must not be read this
// way.
const char* pinOf(const SSL* ssl) { return reinterpret_cast<const char*>(secretOf(ssl).data()); }

unsigned copyKey(const SSL* ssl, unsigned char* to, unsigned room) {
    const SecureBytes& key = secretOf(ssl);
    // A key is never cut to fit: 0 tells the library that there is none, and the handshake fails.
    if (key.size() > room) return 0;
    std::copy(key.begin(), key.end(), to);
    return key.size();
}

}  // namespace

TlsContext TlsContext::withSecret(TlsRole role, ByteView secret, const char* cipher) {
    TlsContext context(SSL_CTX_new(role == TlsRole::server ? TLS_server_method() : TLS_client_method()));
    SSL_CTX* native = context.native();
    // Takes back the constructor's request for certificates, as the secret is the proof here.
    SSL_CTX_set_verify(native, SSL_VERIFY_NONE, nullptr);
    // The cipher list governs TLS 1.2 and older only. With the constructor's lower bound, this
    // leaves 1.2 as the one version spoken.
    CHECK(SSL_CTX_set_max_proto_version(native, TLS1_2_VERSION) && SSL_CTX_set_cipher_list(native, cipher));
    // The callbacks need the secret long after the caller's view has ended, so the context gets a
    // copy of its own.
    CHECK(SSL_CTX_set_ex_data(native, secretSlot(), new SecureBytes(secureCopy(secret))));
    return context;
}

TlsContext TlsContext::withPin(TlsRole role, std::string_view pin) {
    // The SRP functions take C strings, so a PIN of four digits is kept as five bytes.
    constexpr std::uint8_t terminator[1] = {};
    const TlsContext context = withSecret(role, joined({asBytes(pin), terminator}), "SRP-AES-256-CBC-SHA");
    SSL_CTX* native = context.native();
    if (role == TlsRole::server) {
        // Makes the verifier from the PIN for each connection. The name goes into it too, so both
        // sides have to use peerName.
        SSL_CTX_set_srp_username_callback(native, [](SSL* ssl, int*, void*) {
            return SSL_set_srp_server_param_pw(ssl, peerName, pinOf(ssl), srpGroup) > 0 ? SSL_ERROR_NONE
                                                                                        : SSL3_AL_FATAL;
        });
    } else {
        SSL_CTX_set_srp_username(native, const_cast<char*>(peerName));
        // The client refuses a group of fewer bits than this, whatever the server offers.
        SSL_CTX_set_srp_strength(native, srpGroupBits);
        // The library frees the string it gets, so it must be a new one from the library's own
        // allocator.
        SSL_CTX_set_srp_client_pwd_callback(native, [](SSL* ssl, void*) { return OPENSSL_strdup(pinOf(ssl)); });
    }
    return context;
}

TlsContext TlsContext::withSharedKey(TlsRole role, ByteView key) {
    const TlsContext context = withSecret(role, key, "ECDHE-PSK-CHACHA20-POLY1305");
    // The client's name is ignored, since a context has just one key. Both callbacks are set
    // whatever the role; a connection uses the one for its side.
    SSL_CTX_set_psk_server_callback(context.native(), [](SSL* ssl, const char*, unsigned char* to, unsigned room) {
        return copyKey(ssl, to, room);
    });
    SSL_CTX_set_psk_client_callback(
        context.native(), [](SSL* ssl, const char*, char* name, unsigned nameRoom, unsigned char* to, unsigned room) {
            OPENSSL_strlcpy(name, peerName, nameRoom);
            return copyKey(ssl, to, room);
        });
    return context;
}

#pragma GCC diagnostic pop
