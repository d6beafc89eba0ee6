#include "vuvidir/nearby/Session.h"

#include "vuvidir/Errors.h"
#include "vuvidir/nearby/Sessions.h"
#include "vuvidir/nearby/StoredKeys.h"

namespace nearby {

namespace {

constexpr std::size_t roomForSteps = 16 << 10;  // messages leave it, so that a session can always say that it ends

}  // namespace

Session::Session(Sessions& table, const Address& address, std::uint64_t sessionID)
    : address(address),
      table_(table),
      info_{.sessionID = sessionID},
      stepTimer_(table.queue, [this] { end(SFStatusError(hasBegun() ? kSFStatusTimeout : kSFStatusUnreachable)); }),
      requestTimer_(table.queue, [this] { expireRequests(); }),
      waitingPINTimer_(table.queue, [this] { tryPIN(asText(std::exchange(waitingPIN_, SecureBytes()))); }) {}

void Session::open(std::string service, std::string contactIdentifier) {
    state_ = Opening{std::move(service), std::move(contactIdentifier)};
    if (!table_.connections.addClient(address.peer, info_.sessionID, Secrecy::ifPossible))
        return finish(SFStatusError(kSFStatusUnreachable));
    stepTimer_.arm(sessionStepLimit);
    if (table_.connections.link(address.peer)) linkCameUp();
}

void Session::linkCameUp() {
    auto* opening = std::get_if<Opening>(&state_);
    if (!opening || std::exchange(opening->peerKnowsOfIt, true)) return;
    sendStep(Step::open, writeFields({{"service", opening->service},
                                      {"contact", !opening->contactWanted.empty()},
                                      {"key", storedKeyOf(table_.host.device, address.peer).has_value()}}));
}

// A call that has crossed the peer's closing of its link is made again, on the next one.
void Session::linkEnded() {
    if (auto* opening = std::get_if<Opening>(&state_))
        opening->peerKnowsOfIt = false;
    else
        finish(SFStatusError(kSFStatusUnreachable));
}

void Session::accept(const Dictionary& request, std::shared_ptr<PinJudge> judge) {
    judge_ = std::move(judge);
    state_ = Proving();
    *table_.connections.addClient(address.peer, info_.sessionID, Secrecy::plain);

    Device& device = table_.host.device;
    SFProof way = SFProof::none;
    std::optional<SecureBytes> key;
    Dictionary answer;
    if (request.get("contact", false)) {
        way = SFProof::contact;
    } else if (table_.connections.link(address.peer)->encrypted) {
        way = SFProof::link;
        const Bytes drawn = device.random.bytes(sessionKeySize);
        answer["key"] = drawn;
        key = secureCopy(drawn);
    } else if (request.get("key", false) && (key = storedKeyOf(device, address.peer))) {
        way = SFProof::storedKey;
    }
    answer["way"] = static_cast<int>(way);
    sendStep(Step::accept, writeFields(answer));
    advance(prove(way, key.value_or(SecureBytes())).error());
}

// The service names the way; this end checks that it is one that the peer can go.
Result<void> Session::accepted(const Dictionary& answer, const std::string& contactWanted) {
    const auto way = static_cast<SFProof>(answer.get("way", -1));
    if ((way == SFProof::contact) != !contactWanted.empty()) return SFStatusError(kSFStatusNotProven);
    if (way == SFProof::none || way == SFProof::contact) return prove(way, {}, contactWanted);

    std::optional<SecureBytes> key;
    if (way == SFProof::storedKey) key = storedKeyOf(table_.host.device, address.peer);
    if (way == SFProof::link && table_.connections.link(address.peer)->encrypted)
        key = secureCopy(answer.get("key", Bytes()));
    if (!key || key->size() != sessionKeySize) return SFStatusError(kSFStatusNotProven);
    return prove(way, *key);
}

Result<void> Session::prove(SFProof way, ByteView key, const std::string& contactWanted) {
    if (way == SFProof::none)
        settle({});
    else if (way == SFProof::contact)
        state_ = Proving{
            TRY(ContactProof::begin(proofContext(), contactWanted,
                                    weakly(this, [](Session& self, const Error& error) { self.advance(error); })))};
    else
        state_ = Proving{std::make_unique<KeyProof>(proofContext(), way, key)};
    return {};
}

Proof::Context Session::proofContext() {
    return {table_.host, address.peer, address.role, [this](Step step, ByteView body) { sendStep(step, body); }};
}

void Session::received(Step step, ByteView body) {
    if (step != Step::end) return advance(handle(step, body).error());
    const std::int32_t status = readFields(body).get("status", 0);
    finish(status ? SFStatusError(status) : Error());
}

Proof* Session::proofUnderWay() const {
    if (const auto* proving = std::get_if<Proving>(&state_)) return proving->proof.get();
    if (const auto* plain = std::get_if<Plain>(&state_)) return plain->pinProof.get();
    return nullptr;
}

bool Session::holdsMessages() const {
    const Proof* proof = proofUnderWay();
    return proof ? proof->isBusy() : !hasBegun();
}

// The plain messages of the end that shows the PIN may cross a try, but none comes after its handshake.
bool Session::takesPlainMessages() const {
    const auto* plain = std::get_if<Plain>(&state_);
    const Proof* proof = proofUnderWay();
    return plain && !(proof && proof->channel && proof->channel->engine().established());
}

Result<void> Session::handle(Step step, ByteView body) {
    if (step == Step::plain) return takesPlainMessages() ? deliver(body) : SFStatusError(kSFStatusNotProven);
    return std::visit([&](auto& state) { return handleIn(state, step, body); }, state_);
}

Result<void> Session::handleIn(const Opening& opening, Step step, ByteView body) {
    if (step != Step::accept || !opening.peerKnowsOfIt) return SFStatusError(kSFStatusMalformed);
    return accepted(readFields(body), std::string(opening.contactWanted));
}

Result<void> Session::handleIn(const Proving& proving, Step step, ByteView body) {
    return proving.proof->received(step, body);
}

Result<void> Session::handleIn(Plain& plain, Step step, ByteView body) {
    if (plain.pinProof) return plain.pinProof->received(step, body);
    if (step != Step::askPin || !judge_) return SFStatusError(kSFStatusMalformed);
    plain.pinProof = std::make_unique<PinShowingEnd>(proofContext(), judge_);
    return {};
}

Result<void> Session::handleIn(const Secured& secured, Step step, ByteView body) {
    return step == Step::sealed ? deliver(TRY(secured.channel->take(body))) : SFStatusError(kSFStatusMalformed);
}

Result<void> Session::handleIn(const Over&, Step, ByteView) { return {}; }

Result<void> Session::deliver(ByteView bytes) {
    const Message message = TRY(Message::read(bytes));
    if (message.kind == Message::Kind::response)
        answer(message.request, message);
    else if (handlers.received)
        handlers.received(message);
    return {};
}

// After each step of a proof.
void Session::advance(const Error& error) {
    const auto self = shared_from_this();
    if (error) return end(error);
    if (Proof* proof = proofUnderWay(); proof && proof->outcome) {
        const Proof::Outcome outcome = *proof->outcome;
        settle(outcome, outcome.proof == SFProof::none ? nullptr : std::move(proof->channel));
    }
    if (holdsMessages()) {
        if (!isOver() && !stepTimer_.armed()) stepTimer_.arm(sessionStepLimit);
        return;
    }
    stepTimer_.cancel();
    heldSize_ = 0;
    for (Held& held : std::exchange(held_, {})) transmit(held.message, std::move(held.done));
}

// From here on messages pass, through the channel if there is one.
void Session::settle(const Proof::Outcome& outcome, std::unique_ptr<SecureChannel> channel) {
    const SessionHost& host = table_.host;
    info_.peerDevice = host.describe ? host.describe(address.peer) : SFDevice();
    info_.peerDevice.identifier = info_.peerDevice.bleDevice.identifier = address.peer;
    info_.peerDevice.bleDevice.encrypted = table_.connections.link(address.peer)->encrypted;
    info_.peerDevice.setPaired(outcome.paired ||
                               (outcome.proof != SFProof::none && info_.peerDevice.bleDevice.encrypted));
    info_.proof = outcome.proof;
    info_.contactIdentifier = outcome.contactIdentifier;
    link_log.info("Session %d with %@: %{public}@", info_.sessionID, address.peer, SFProofName(info_.proof));

    const bool hadBegun = hasBegun();
    state_ = channel ? State(Secured{std::move(channel)}) : State(Plain());
    if (!hadBegun) {
        if (handlers.began) handlers.began(info_);
    } else if (info_.isProven() && handlers.secured) {
        handlers.secured(info_);
    }
    if (const Completion done = std::exchange(pairingDone_, nullptr)) done(outcome.error);
}

void Session::pairSetup(bool stayPaired, Completion done) {
    if (!hasBegun() || judge_) return done(SFStatusError(kSFStatusNotPrepared));
    auto* plain = std::get_if<Plain>(&state_);
    if (!plain) return done({});
    if (plain->pinProof) return done(SFStatusError(kSFStatusInUse));
    pairingDone_ = std::move(done);
    plain->pinProof = std::make_unique<PinEnteringEnd>(proofContext(), stayPaired, handlers.prompt);
    advance();
}

void Session::tryPIN(std::string_view pin) {
    auto* entering = dynamic_cast<PinEnteringEnd*>(proofUnderWay());
    if (!entering) return;
    if (entering->judgedFrom() > table_.host.device.engine.now()) {
        waitingPIN_ = secureCopy(asBytes(pin));
        return waitingPINTimer_.armAt(entering->judgedFrom());
    }
    entering->tryPIN(pin);
    advance();
}

void Session::sendStep(Step step, ByteView body) {
    table_.sendStep(address, info_.sessionID, step, body, std::exchange(stepSent_, nullptr));
}

void Session::send(const Message& message, Completion done) {
    const auto self = shared_from_this();
    if (!done) done = [](const Error&) {};
    Result<Bytes> bytes = message.write();
    if (!bytes) return done(bytes.error());
    if (isOver() || !holdsMessages()) return transmit(*bytes, std::move(done));
    heldSize_ += bytes->size();
    held_.push_back({*std::move(bytes), std::move(done)});
    if (heldSize_ > waitingSizeMax) end(SFStatusError(kSFStatusNoResources));
}

// To leave one message out and go on would break the order that the owners rely on.
void Session::transmit(const Bytes& message, Completion done) {
    if (table_.connections.room(address.peer) < message.size() + roomForSteps) end(SFStatusError(kSFStatusNoResources));
    if (isOver()) return done(SFStatusError(kSFStatusNoConnection));
    stepSent_ = std::move(done);
    if (const auto* secured = std::get_if<Secured>(&state_))
        secured->channel->write(message);
    else
        sendStep(Step::plain, message);
}

void Session::sendRequest(Message request, Responded responded) {
    request.request = ++lastRequest_;
    const Instant deadline = table_.queue->engine.now() + requestLimit;
    if (requests_.empty()) requestTimer_.armAt(deadline);
    requests_[request.request] = {deadline, std::move(responded)};
    send(request, weakly(this, [number = request.request](Session& self, const Error& error) {
             // A lost connection is about to end the session, which has the better reason.
             if (error && (error.code != kSFStatusNoConnection || self.isOver())) self.answer(number, error);
         }));
}

void Session::answer(std::uint64_t request, Result<Message> response) {
    const auto found = requests_.extract(request);
    requests_.empty() ? requestTimer_.cancel() : requestTimer_.armAt(requests_.begin()->second.deadline);
    if (found) found.mapped().responded(std::move(response));
}

void Session::expireRequests() {
    if (!requests_.empty()) answer(requests_.begin()->first, SFStatusError(kSFStatusTimeout));
}

void Session::end(const Error& error) {
    if (isOver()) return;
    const auto* opening = std::get_if<Opening>(&state_);
    if (!opening || opening->peerKnowsOfIt) sendStep(Step::end, writeFields({{"status", error.code}}));
    finish(error);
}

void Session::finish(const Error& error) {
    const auto self = shared_from_this();
    if (isOver()) return;
    state_ = Over();
    link_log.info("Session %d with %@ ended: %@", info_.sessionID, address.peer, error);
    stepTimer_.cancel();
    table_.connections.removeClient(address.peer, info_.sessionID);
    table_.forget(address);

    const Error loss = error ? error : SFStatusError(kSFStatusEnded);
    while (!requests_.empty()) answer(requests_.begin()->first, loss);
    for (const Held& held : std::exchange(held_, {})) held.done(SFStatusError(kSFStatusNoConnection));
    if (const Completion done = std::exchange(pairingDone_, nullptr)) done(loss);
    if (const Completion ended = std::exchange(handlers, {}).ended) ended(error);
}

}  // namespace nearby
