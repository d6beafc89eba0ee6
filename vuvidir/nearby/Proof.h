#pragma once

#include "platform/queues/Lifetime.h"
#include "platform/tls/TlsEngine.h"
#include "vuvidir/nearby/SessionHost.h"
#include "vuvidir/nearby/SessionTypes.h"

namespace nearby {

// The first byte of a session's frame. docs/inside/nearby.md has what follows each.
enum class Step : std::uint8_t { open = 1, accept, end, plain, sealed, askPin, prompt, unproven };
using SendStep = std::function<void(Step, ByteView body)>;

// The bodies of steps are dictionaries. What is none reads as empty.
Bytes writeFields(const Dictionary& fields);
Dictionary readFields(ByteView body);

// TLS in the `sealed` steps of a session. What one write() sends, one take() answers.
class SecureChannel {
public:
    // What a client by certificates has: it shows its own only to a server whose chain it trusts.
    struct ClientSide {
        SigningIdentity identity;
        std::function<bool(const CertificateChain& server)> trusts;
    };

    SecureChannel(const TlsContext& context, SendStep send, std::optional<ClientSide> client = {});

    // Goes on with the handshake, or decrypts. A client begins by taking nothing. A failure sends nothing.
    Result<Bytes> take(ByteView records);
    void write(ByteView plain);

    const TlsEngine& engine() const { return engine_; }

private:
    void flush();

    TlsEngine engine_;
    const SendStep send_;
    const std::optional<ClientSide> client_;
};

// One end's part in one way of proving. Its session hands it the peer's steps, and looks at it after each call.
class Proof {
public:
    struct Context {
        const SessionHost& host;
        Uuid peer;
        TlsRole role;  // the side that opened the session is the client
        SendStep send;
    };

    struct Outcome {
        SFProof proof = SFProof::none;  // none: the session goes on plain
        bool paired = false;
        std::string contactIdentifier;
        Error error;  // for the owner who has asked
    };

    explicit Proof(Context context) : context_(std::move(context)) {}
    virtual ~Proof() = default;

    virtual Result<void> received(Step step, ByteView body) = 0;  // an error ends the session
    virtual bool isBusy() const { return true; }                  // the peer owes a step, and messages wait

    std::optional<Outcome> outcome;          // it is over
    std::unique_ptr<SecureChannel> channel;  // the session's, once it is proven

protected:
    bool isClient() const { return context_.role == TlsRole::client; }
    void beginChannel(const TlsContext& tls, std::optional<SecureChannel::ClientSide> client = {});

    const Context context_;
};

// Both ends have a key: one that was made for this session and told over the encrypted link, or the stored one. Each
// handshake draws keys of its own besides, so who has only heard the key and the handshake can read nothing.
class KeyProof final : public Proof {
public:
    KeyProof(Context context, SFProof way, ByteView key);
    Result<void> received(Step step, ByteView body) override;

private:
    const SFProof way_;
};

// Both ends show their account's certificate, first the service; then its validation record, first the opener. The
// opener shows nothing to a service without an account, and the service its record only to a peer that it has accepted.
class ContactProof final : public Proof {
public:
    using Changed = std::function<void(const Error&)>;  // between two steps; an error ends the session

    // Without a contact's identifier any contact will do. Fails without an account.
    static Result<std::unique_ptr<Proof>> begin(Context context, std::string contactIdentifier, Changed changed);
    Result<void> received(Step step, ByteView body) override;

private:
    enum class Stage { handshake, awaitingRecord, judging, awaitingConsent };

    using Proof::Proof;
    void sendRecord();
    void judged(const Result<std::string>& contact);

    Stage stage_ = Stage::handshake;
    Bytes ownRecord_;
    std::string contactIdentifier_;
    Changed changed_;
    Lifetime lifetime_;
};

}  // namespace nearby
