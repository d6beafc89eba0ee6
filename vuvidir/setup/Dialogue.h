#pragma once

#include "platform/affinor/AffinorFileTransferSession.h"
#include "platform/queues/Timer.h"
#include "vuvidir/SFSession.h"
#include "vuvidir/setup/SetupEvents.h"
#include "vuvidir/setup/Steps.h"

namespace setup {

// The leading end of a setup or a repair: it walks the steps of its kind with a `Responder`. Lives on the queue on
// which it is started. Its handlers never run inside a call; each is the last act of its task, and may destroy it.
class Dialogue {
public:
    struct Handlers {
        SFSetupProgressHandler progress;
        std::function<void(std::uint32_t flags, std::int32_t throttleSeconds)> promptForCode;
        std::function<void(Question)> ask;
        Task paused;  // without it the dialogue never pauses
    };

    explicit Dialogue(Kind kind) : kind_(kind), steps_(stepsOf(kind)) {}
    ~Dialogue() { stop(); }

    Draft draft;

    void start(std::shared_ptr<Queue> queue, const SFDevice& peer, Handlers handlers);  // once
    bool hasStarted() const { return queue_ != nullptr; }
    void resume();  // from the pause, or ahead of it
    void fail(const Error& error);
    void stop();  // no handler runs any more
    const SFDevice& peer() const { return session_.info().peerDevice; }

    // While the code is asked for; else they do nothing.
    void tryCode(std::string code);
    void speakCode();
    void promptAgain(std::uint32_t whileOffered);  // a moment later, if the code is still offered in that way
    void decline(std::uint32_t ways);              // SFSetupCodeFlags that no prompt has from now on

    // True once for each time that the question was asked. One of the two below must follow, at once or later.
    bool takeAnswer(Question question);
    void goOn() { moveTo(position_ + 1); }
    void askAgainIfItApplies() { moveTo(position_); }
    void goBackTo(Question question);  // as long as only questions have followed it

    // Both only once the code is proven.
    std::shared_ptr<AffinorFileTransferSession> fileTransfer();
    void sendAppEvent(Dictionary event);

private:
    using Answered = std::function<void(const Report&)>;

    bool isAt(Step::Act act) const { return !over_ && position_ < steps_.size() && steps_[position_].act == act; }
    bool isSecured() const { return !over_ && !session_.invalidated() && session_.info().isProven(); }
    void moveTo(std::size_t position, Instant time = {});
    void takeStep();
    void tell(const Step& step);
    void follow(const Step& step);
    void pause();
    void proveCode();
    void prompt(std::uint32_t flags, std::int32_t throttleSeconds);
    void finish();
    void confirmed();

    void connect();
    void send(Request request, Answered answered = {});
    void report(std::uint32_t event, const Dictionary& info = {}) const;
    void hangUp(const Error& reason);

    const Kind kind_;
    const std::span<const Step> steps_;
    std::shared_ptr<Queue> queue_;
    Handlers handlers_;
    SFSession session_;
    std::shared_ptr<AffinorFileTransferSession> fileTransfer_;

    std::size_t position_ = 0;
    Question asked_ = Question::none;  // while it waits for its answer
    std::uint32_t offeredWays_ = 0, declinedWays_ = 0;
    bool connected_ = false, paused_ = false, over_ = false;
    std::optional<Timer> stepTimer_, promptTimer_;
    Lifetime lifetime_;
};

}  // namespace setup
