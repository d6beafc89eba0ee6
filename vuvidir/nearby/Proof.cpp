/*
 * Carries TLS inside session steps and builds the proofs by key and by contact on it. A
 * SecureChannel feeds received records to the engine, answers its questions and sends what it puts
 * out as sealed steps. The key proof is done with the handshake alone. The contact proof goes on
 * inside the channel: the client sends its account record, the server judges it and sends its own,
 * and the client judges that and answers with its consent.
 */
#include "vuvidir/nearby/Proof.h"

#include "platform/values/Binary.h"
#include "vuvidir/Errors.h"
#include "vuvidir/nearby/Message.h"

std::string_view SFProofName(SFProof proof) {
    switch (proof) {
        case SFProof::link: return "link";
        case SFProof::contact: return "contact";
        case SFProof::pin: return "PIN";
        case SFProof::storedKey: return "stored key";
        default: return "plain";
    }
}

namespace nearby {

Bytes writeFields(const Dictionary& fields) { return binary::encode(fields); }

// Bytes that do not decode give an empty dictionary, so callers fall back on the defaults that
// they name for each field.
Dictionary readFields(ByteView body) {
    return binary::decode(body, messageValuesMax).value_or(Value()).to<Dictionary>().value_or(Dictionary());
}

SecureChannel::SecureChannel(const TlsContext& context, SendStep send, std::optional<ClientSide> client)
    : engine_(context), send_(std::move(send)), client_(std::move(client)) {}

// Returns the plaintext in these records, which is empty while the handshake is still going on.
// The loop goes round again after each question of the engine, until it has an answer to send or
// the channel is over.
Result<Bytes> SecureChannel::take(ByteView records) {
    using State = TlsEngine::State;
    std::string_view input = asText(records);
    Bytes plain(records.size());
    for (;;) {
        const std::size_t size = engine_.read(input, {reinterpret_cast<char*>(plain.data()), plain.size()});
        switch (engine_.state()) {
            // Without a client side no certificate chain is trusted and no identity is offered, as
            // in the channels for a PIN or a shared key.
            case State::asksTrust: engine_.answerTrust(client_ && client_->trusts(engine_.peerChain())); break;
            case State::asksIdentity:
                engine_.answerIdentity(client_ ? std::optional(client_->identity) : std::nullopt);
                break;
            // A channel that the peer has closed counts as not proven, just like one that failed.
            case State::ended:
            case State::failed: return SFStatusError(kSFStatusNotProven).withUnderlying(engine_.error());
            default:
                // What the handshake has to answer goes out before the caller sees the plaintext,
                // so anything it then writes follows in a later step.
                flush();
                plain.resize(size);
                return plain;
        }
    }
}

void SecureChannel::write(ByteView plain) {
    engine_.write(plain);
    flush();
}

void SecureChannel::flush() {
    if (const Bytes output = engine_.takeOutput(); !output.empty()) send_(Step::sealed, output);
}

void Proof::beginChannel(const TlsContext& tls, std::optional<SecureChannel::ClientSide> client) {
    channel = std::make_unique<SecureChannel>(tls, context_.send, std::move(client));
    // Taking no input makes the client's engine produce its first records. The server has nothing
    // to say until those arrive.
    if (isClient()) (void)channel->take({});  // what goes wrong shows at the next step, or by its absence
}

KeyProof::KeyProof(Context context, SFProof way, ByteView key) : Proof(std::move(context)), way_(way) {
    beginChannel(TlsContext::withSharedKey(context_.role, key));
}

// Stored keys that differ are no reason to part: the owners can pair again.
Result<void> KeyProof::received(Step step, ByteView body) {
    // Only a stored key may fail without ending the session. The server then says unproven and
    // both ends settle on a plain outcome; with any other way a failure is an error.
    const bool mayStayPlain = way_ == SFProof::storedKey;
    if (step == Step::unproven && isClient() && mayStayPlain) {
        outcome = Outcome();
        return {};
    }
    if (step != Step::sealed) return SFStatusError(kSFStatusMalformed);
    const Result<Bytes> plain = channel->take(body);
    if (!plain && !isClient() && mayStayPlain) {
        context_.send(Step::unproven, {});
        outcome = Outcome();
        return {};
    }
    if (!plain) return plain.error();
    // This proof exchanges nothing but the handshake, so data inside the channel breaks the
    // protocol.
    if (!plain->empty()) return SFStatusError(kSFStatusMalformed);
    if (channel->engine().established()) outcome = Outcome{.proof = way_, .paired = true};
    return {};
}

// Fails before anything is sent if the host lacks one of the three account functions or has no
// account. The members are set before the channel begins, since a client sends its first records
// right there.
Result<std::unique_ptr<Proof>> ContactProof::begin(Context context, std::string contactIdentifier, Changed changed) {
    const SessionHost& host = context.host;
    const bool isAble = host.ownAccount && host.isAccount && host.judgeAccount;
    const auto account = isAble ? host.ownAccount() : std::nullopt;
    if (!account) return SFStatusError(kSFStatusNotProven).withUnderlying(SFStatusError(kSFStatusNoAccount));

    std::unique_ptr<ContactProof> proof(new ContactProof(std::move(context)));
    proof->ownRecord_ = account->record;
    proof->contactIdentifier_ = std::move(contactIdentifier);
    proof->changed_ = std::move(changed);
    if (proof->isClient())
        proof->beginChannel(TlsContext::client(TlsVersion::v1_3),
                            SecureChannel::ClientSide{account->identity, host.isAccount});
    else
        proof->beginChannel(TRY(TlsContext::server(account->identity)));
    return std::unique_ptr<Proof>(std::move(proof));
}

Result<void> ContactProof::received(Step step, ByteView body) {
    // While a record is being judged the peer has nothing to send. A client stays in this stage
    // after its consent, so a later step is refused as well.
    if (step != Step::sealed || stage_ == Stage::judging) return SFStatusError(kSFStatusMalformed);
    const Bytes plain = TRY(channel->take(body));
    if (stage_ == Stage::handshake) {
        if (!channel->engine().established()) return {};
        // The client's last handshake records were flushed inside take, so its account record
        // travels in a step of its own, which the server reads in the next stage.
        stage_ = Stage::awaitingRecord;
        if (isClient()) sendRecord();
    } else if (stage_ == Stage::awaitingRecord) {
        // The stage is set before the call, so that it cannot overwrite the one that judged sets,
        // however early the answer comes.
        stage_ = Stage::judging;
        context_.host.judgeAccount(channel->engine().peerChain(), readFields(plain).get("record", Bytes()),
                                   contactIdentifier_,
                                   lifetime_.guard([this](const Result<std::string>& contact) { judged(contact); }));
    } else {
        // Only the server gets here. A missing or unreadable answer counts as a refusal.
        if (!readFields(plain).get("accepted", false)) return SFStatusError(kSFStatusNotProven);
        outcome = Outcome{.proof = SFProof::contact, .contactIdentifier = contactIdentifier_};
    }
    return {};
}

void ContactProof::sendRecord() { channel->write(writeFields({{"record", ownRecord_}})); }

void ContactProof::judged(const Result<std::string>& contact) {
    // The handler may destroy this proof, so it is called through a copy, and no member is touched
    // after it.
    const Changed changed = changed_;
    if (!contact) return changed(SFStatusError(kSFStatusNotProven).withUnderlying(contact.error()));
    contactIdentifier_ = *contact;
    // The client judges second and has then seen all it needs, so its proof is complete. The
    // server reveals its own record only after accepting the client's, and still waits for
    // consent.
    if (isClient()) {
        channel->write(writeFields({{"accepted", true}}));
        outcome = Outcome{.proof = SFProof::contact, .contactIdentifier = contactIdentifier_};
    } else {
        sendRecord();
        stage_ = Stage::awaitingConsent;
    }
    changed({});
}

}  // namespace nearby
