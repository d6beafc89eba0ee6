/*
 * Runs the TLS library over memory. read() lends it the caller's bytes, takes the handshake
 * further and then decrypts, while records to be sent gather in output_ until takeOutput().
 * Whenever the library stops, stopped() turns its reason into a state. A client's two questions
 * halt the handshake that way; an answer sets the state back, and the next read() goes on.
 */
#include "platform/tls/TlsEngine.h"

#include <openssl/err.h>
#include <openssl/ssl.h>

#include "platform/crypto/OpenSsl.h"

namespace {

constexpr std::size_t recordOverheadMax = 128, exportedKeySize = 32;

}  // namespace

// Lets the library read from `input_` and write to `output_` with no buffer in between.
const BIO_METHOD* TlsEngine::transport() {
    static const BIO_METHOD* const method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "stream");
        BIO_meth_set_read(made, [](BIO* bio, char* to, int room) {
            std::string_view& input = static_cast<TlsEngine*>(BIO_get_data(bio))->input_;
            BIO_clear_retry_flags(bio);
            if (input.empty()) {
                // No input means "not yet", not the end. Without the retry flag the library would
                // report a failure instead of SSL_ERROR_WANT_READ.
                BIO_set_retry_read(bio);
                return -1;
            }
            const std::size_t size = input.copy(to, room);
            input.remove_prefix(size);
            return static_cast<int>(size);
        });
        BIO_meth_set_write(made, [](BIO* bio, const char* from, int size) {
            append(static_cast<TlsEngine*>(BIO_get_data(bio))->output_, asBytes({from, from + size}));
            return size;
        });
        // The library flushes after its handshake messages and needs a success here; other
        // commands get 0.
        BIO_meth_set_ctrl(made, [](BIO*, int command, long, void*) -> long { return command == BIO_CTRL_FLUSH; });
        return made;
    }();
    return method;
}

TlsEngine::TlsEngine(const TlsContext& context, const std::string& serverName) : ssl_(SSL_new(context.native())) {
    BIO* bio = BIO_new(transport());
    CHECK(ssl_ && bio);
    // The library keeps this raw pointer, here and below, so an engine must stay at its address
    // for life.
    BIO_set_data(bio, this);
    BIO_set_init(bio, 1);
    // One BIO serves both directions. The SSL takes over its single reference, and SSL_free()
    // releases it.
    SSL_set_bio(ssl_, bio, bio);
    SSL_set_app_data(ssl_, this);
    if (SSL_is_server(ssl_)) {
        SSL_set_accept_state(ssl_);
        return;
    }
    SSL_set_connect_state(ssl_);
    if (!serverName.empty()) SSL_set_tlsext_host_name(ssl_, serverName.c_str());
    // Called when the server asks for a certificate. The -1 suspends the handshake with
    // SSL_ERROR_WANT_X509_LOOKUP; after answerIdentity() the callback runs again and lets it go
    // on, with a certificate or without.
    SSL_set_cert_cb(
        ssl_, [](SSL*, void* self) { return static_cast<TlsEngine*>(self)->identityAnswered_ ? 1 : -1; }, this);
}

TlsEngine::~TlsEngine() { SSL_free(ssl_); }

// Stands in for the library's own verification, so no path, date or name is checked here. A server
// accepts what comes and leaves the judgement to its user. A client suspends the handshake until
// answerTrust(), after which the library calls this again; that is why the chain is cleared before
// it is filled.
int TlsEngine::chainArrived(X509_STORE_CTX* check, void*) {
    SSL* ssl = static_cast<SSL*>(X509_STORE_CTX_get_ex_data(check, SSL_get_ex_data_X509_STORE_CTX_idx()));
    TlsEngine& self = *static_cast<TlsEngine*>(SSL_get_app_data(ssl));
    // Unlike the library's "peer chain", this list begins with the leaf on both sides.
    const STACK_OF(X509)* offered = X509_STORE_CTX_get0_untrusted(check);
    self.peerChain_.clear();
    for (int index = 0; index < sk_X509_num(offered); ++index)
        self.peerChain_.push_back(Certificate::sharing(sk_X509_value(offered, index)));

    if (SSL_is_server(ssl)) return 1;
    if (!self.trusted_) return SSL_set_retry_verify(ssl);
    if (!*self.trusted_) X509_STORE_CTX_set_error(check, X509_V_ERR_CERT_REJECTED);
    return *self.trusted_;
}

std::size_t TlsEngine::read(std::string_view& input, std::span<char> plain) {
    // Borrowed for this call only: what the library leaves goes back to the caller at the end.
    // While a question stands, neither part below runs and the input comes back whole.
    input_ = input;
    // SSL_get_error() also looks at the thread's error queue, where an old entry would make a mere
    // wait for input look like a failure.
    ERR_clear_error();
    if (state_ == State::handshake) {
        const int result = SSL_do_handshake(ssl_);
        established_ = result == 1;
        established_ ? void(state_ = State::open) : stopped(result);
    }
    std::size_t filled = 0;
    // One call yields at most one record, hence the loop. SSL_read_ex() answers 0 for every kind
    // of stop, and stopped() finds out which it was.
    for (std::size_t size = 0; state_ == State::open && filled < plain.size(); filled += size) {
        if (SSL_read_ex(ssl_, plain.data() + filled, plain.size() - filled, &size) == 1) continue;
        stopped(0);
        break;
    }
    input = std::exchange(input_, {});
    return filled;
}

void TlsEngine::write(ByteView plain) {
    // Room for the worst case at once: 147456 bytes may take 147456 / 16384 + 1 = 10 records, so
    // 1280 bytes are added for framing.
    output_.reserve(output_.size() + plain.size() + (plain.size() / SSL3_RT_MAX_PLAIN_LENGTH + 1) * recordOverheadMax);
    ERR_clear_error();
    std::size_t size = 0;
    // State::ended does not bar writing, since the peer has closed only its own direction.
    if (state_ != State::failed && SSL_write_ex(ssl_, plain.data(), plain.size(), &size) != 1) fail();
}

void TlsEngine::finish() {
    // Sends the closing message without waiting for the peer's. During a handshake the library
    // would treat the call as an error.
    if (established_ && state_ != State::failed) SSL_shutdown(ssl_);
}

SecureBytes TlsEngine::exportKey(std::string_view label) const {
    SecureBytes key(exportedKeySize);
    if (!established_ ||
        SSL_export_keying_material(ssl_, key.data(), key.size(), label.data(), label.size(), nullptr, 0, 0) != 1)
        return {};
    return key;
}

void TlsEngine::answerTrust(bool trusted) {
    trusted_ = trusted;
    state_ = State::handshake;
}

void TlsEngine::answerIdentity(const std::optional<SigningIdentity>& identity) {
    identityAnswered_ = true;
    state_ = State::handshake;
    if (!identity) return;
    bool usable = SSL_use_cert_and_key(ssl_, identity->certificate().native(), identity->key.native(), nullptr, 1);
    for (const Certificate& above : std::span(identity->chain).subspan(1))
        usable = usable && SSL_add1_chain_cert(ssl_, above.native());
    if (!usable) fail();
}

void TlsEngine::stopped(int result) {
    switch (SSL_get_error(ssl_, result)) {
        case SSL_ERROR_WANT_READ: break;
        case SSL_ERROR_WANT_RETRY_VERIFY: state_ = State::asksTrust; break;
        case SSL_ERROR_WANT_X509_LOOKUP: state_ = State::asksIdentity; break;
        case SSL_ERROR_ZERO_RETURN: state_ = State::ended; break;
        default: fail();
    }
}

void TlsEngine::fail() {
    state_ = State::failed;
    // trusted_ equals false only when the answer was no; while it is unset, the failure counts as
    // one of the protocol.
    error_ = {std::string(tlsErrorDomain), trusted_ == false ? tlsError::untrusted : tlsError::protocol,
              openssl::failure("TLS").text};
}
