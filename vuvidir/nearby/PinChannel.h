#pragma once

#include "vuvidir/nearby/PinJudge.h"
#include "vuvidir/nearby/Proof.h"

namespace nearby {

// The proof by a PIN that the service's side shows: TLS with SRP. Each try is one handshake, which tests one guess, and
// a listener learns nothing from it. Inside the channel the ends then agree whether they stay paired.
class PinChannel : public Proof {
public:
    bool isBusy() const override { return stage_ != Stage::prompted; }

protected:
    enum class Stage { asking, prompted, trying, agreeing };

    using Proof::Proof;
    void sendWish(bool stayPaired, const Error& error = {});
    Result<void> store(const Dictionary& peersWish) const;

    Stage stage_ = Stage::asking;
};

// The end whose user types the PIN.
class PinEnteringEnd final : public PinChannel {
public:
    using Prompt = std::function<void(std::uint32_t flags, int throttleSeconds)>;

    PinEnteringEnd(Context context, bool stayPaired, Prompt prompt);

    void tryPIN(std::string_view pin);                  // ignored unless a prompt waits for it
    Instant judgedFrom() const { return judgedFrom_; }  // an earlier try would be in vain
    Result<void> received(Step step, ByteView body) override;

private:
    const bool stayPaired_;
    const Prompt prompt_;
    Instant judgedFrom_;
};

// The end that shows it. A guess is tested within one step, so handshakes may overlap and are still judged one by one.
class PinShowingEnd final : public PinChannel {
public:
    PinShowingEnd(Context context, std::shared_ptr<PinJudge> judge);

    Result<void> received(Step step, ByteView body) override;

private:
    void prompt(std::uint32_t flags);
    Result<void> judge(ByteView records);
    Result<void> agree(ByteView records);

    const std::shared_ptr<PinJudge> judge_;
    Subscription asking_;
    std::string pinOfTry_;
};

}  // namespace nearby
