/*
 * Drives both ends of a PIN proof as small state machines over session steps. The entering end
 * asks, gets a prompt, and opens a new TLS channel for each PIN typed; the showing end judges the
 * records and either prompts again or lets the handshake finish. Once it is established, the
 * entering end sends its pairing wish first, and the showing end stores the key and answers with
 * the result. Only then does the entering end store its own.
 */
#include "vuvidir/nearby/PinChannel.h"

#include "vuvidir/Errors.h"
#include "vuvidir/nearby/StoredKeys.h"

namespace nearby {

void PinChannel::sendWish(bool stayPaired, const Error& error) {
    // The device's name is given away only along with a wish to stay paired.
    const std::string name = stayPaired && context_.host.ownName ? context_.host.ownName() : "";
    channel->write(writeFields({{"stay", stayPaired}, {"name", name}, {"status", error.code}}));
}

Result<void> PinChannel::store(const Dictionary& peersWish) const {
    // The key is drawn from the TLS connection itself, so both ends get the same one without
    // sending it. The label must be equal on both sides.
    const SecureBytes key = channel->engine().exportKey("EXPERIMENTAL com.velmar.sharing.pairing");
    return storePairing(context_.host.device, context_.peer, peersWish.get("name", ""), key);
}

PinEnteringEnd::PinEnteringEnd(Context context, bool stayPaired, Prompt prompt)
    : PinChannel(std::move(context)), stayPaired_(stayPaired), prompt_(std::move(prompt)) {
    context_.send(Step::askPin, {});
}

void PinEnteringEnd::tryPIN(std::string_view pin) {
    if (stage_ != Stage::prompted) return;
    stage_ = Stage::trying;
    beginChannel(TlsContext::withPin(TlsRole::client, pin));
}

Result<void> PinEnteringEnd::received(Step step, ByteView body) {
    // A prompt can answer the first question as well as a try, and in the second case it means
    // that the try did not count or was wrong.
    const bool awaitsVerdict = stage_ == Stage::asking || stage_ == Stage::trying;
    if (step == Step::unproven && awaitsVerdict) {
        outcome = Outcome{.error = SFStatusError(kSFStatusUnsupported)};
    } else if (step == Step::prompt && awaitsVerdict) {
        // The failed handshake is of no more use; the next tryPIN begins another.
        channel.reset();
        stage_ = Stage::prompted;
        const Dictionary fields = readFields(body);
        // The number comes from the peer, so a negative wait is taken as none.
        const int seconds = std::max(0, fields.get("seconds", 0));
        judgedFrom_ = context_.host.device.engine.now() + std::chrono::seconds(seconds);
        prompt_(fields.get("flags", std::uint32_t{0}), seconds);
    } else if (step == Step::sealed && stage_ == Stage::trying) {
        TRY(channel->take(body));
        if (!channel->engine().established()) return {};
        stage_ = Stage::agreeing;
        sendWish(stayPaired_);
    } else if (step == Step::sealed && stage_ == Stage::agreeing) {
        const Dictionary wish = readFields(TRY(channel->take(body)));
        outcome = Outcome{.proof = SFProof::pin};
        // The PIN is proven either way; a status other than 0 only means that the pairing failed,
        // and then nothing is stored here.
        if (const auto status = wish.get("status", std::int64_t{0})) {
            outcome->error = statusError(status, "the peer could not store the pairing");
        } else if (stayPaired_ && wish.get("stay", false)) {
            outcome->error = store(wish).error();
            outcome->paired = !outcome->error;
        }
    } else {
        return SFStatusError(kSFStatusMalformed);
    }
    return {};
}

// Asking comes before the prompt, so that the PIN is already on show when the peer's user is asked
// for it.
PinShowingEnd::PinShowingEnd(Context context, std::shared_ptr<PinJudge> judge)
    : PinChannel(std::move(context)), judge_(std::move(judge)), asking_(judge_->ask()) {
    prompt(0);
}

void PinShowingEnd::prompt(std::uint32_t flags) {
    channel.reset();
    stage_ = Stage::prompted;
    // Without a policy no PIN can prove anybody, so the proof ends at once with a plain outcome.
    if (!judge_->policy()) {
        context_.send(Step::unproven, {});
        outcome = Outcome();
        return;
    }
    const int seconds = judge_->secondsToWait();
    // The mask keeps only the policy's bits below SFPINFlagWrong, so that this flag comes from a
    // judged try and not from the settings.
    flags |= judge_->policy()->promptFlags & (SFPINFlagWrong - 1);
    if (seconds > 0) flags |= SFPINFlagThrottled;
    context_.send(Step::prompt, writeFields({{"flags", flags}, {"seconds", seconds}}));
}

Result<void> PinShowingEnd::received(Step step, ByteView body) {
    if (step != Step::sealed) return SFStatusError(kSFStatusMalformed);
    return stage_ == Stage::agreeing ? agree(body) : judge(body);
}

Result<void> PinShowingEnd::judge(ByteView records) {
    // The PIN may have changed since the handshake began, for instance because another session got
    // it right. Such a try is prompted again without being counted as wrong, and so is one that
    // arrives during a wait.
    const bool isStale = stage_ == Stage::trying && pinOfTry_ != judge_->pin();
    if (!judge_->policy() || judge_->secondsToWait() > 0 || isStale) {
        prompt(0);
        return {};
    }
    // The first records of a try open the server's side with the PIN of that moment, which is kept
    // for the comparison above.
    if (stage_ == Stage::prompted) {
        stage_ = Stage::trying;
        pinOfTry_ = judge_->pin();
        beginChannel(TlsContext::withPin(TlsRole::server, pinOfTry_));
    }
    if (!channel->take(records)) {
        judge_->countWrong();
        prompt(SFPINFlagWrong);
    } else if (channel->engine().established()) {
        // The stage changes first, because countRight clears the PIN, and from here on records
        // must go to agree and no longer be compared with it.
        stage_ = Stage::agreeing;
        judge_->countRight();
        asking_.cancel();
    }
    return {};
}

Result<void> PinShowingEnd::agree(ByteView records) {
    const Dictionary wish = readFields(TRY(channel->take(records)));
    const bool bothWish = wish.get("stay", false) && judge_->policy() && judge_->policy()->stayPaired;
    // Storing comes before the answer, so that the peer hears of a failure and does not keep a
    // pairing that this end lacks.
    const Error error = bothWish ? store(wish).error() : Error();
    outcome = Outcome{.proof = SFProof::pin, .paired = bothWish && !error};
    sendWish(outcome->paired, error);
    return {};
}

}  // namespace nearby
