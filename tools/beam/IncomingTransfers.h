#pragma once

#include <list>
#include <set>

#include "tools/beam/OtherReceivers.h"
#include "tools/beam/ProgressLine.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/SFFlicketTransferObserver.h"

// Brings each incoming transfer before the person at the terminal, one question at a time, and says how it ends.
// Files are only kept, unless the person wants one of the apps that are offered for them. Lives on the main queue.
class IncomingTransfers {
public:
    enum class Accept { onAnswer, all };

    IncomingTransfers(Accept accept, Task inputEnded);

    // Declines the transfers that are not complete yet, and those that still come; but what another `beam receive` can
    // answer is left to that. `done` comes when none is left.
    void end(Task done);
    void tellOfUnfinished() const;  // for an end that does not wait for `done`
    bool someCameInPart() const { return someCameInPart_; }

private:
    struct Incoming {
        SFFlicketTransfer transfer;
        std::int64_t typesSoFar = 0;              // a handler that takes over from a failed one has its own
        bool answered = false, declined = false;  // here
        bool wasShown = false, toldOfProgress = false, toldOfLock = false, toldOfObstacle = false;
        std::set<std::string> refusedApps;
        bool choseApp = false;
        ProgressLine progress{"received"};
    };

    void updated(const SFFlicketTransfer& transfer);
    void removed(const SFFlicketTransfer& transfer);
    void progressed(const std::string& identifier, const Dictionary& progress);
    void interrupted();

    Incoming* find(const std::string& identifier);
    void advance(Incoming& incoming);
    void offer(Incoming& incoming);
    void answer(Incoming& incoming, bool accepted);
    void answerAboutApp(Incoming& incoming, const SFFlicketAction& app, bool wanted);
    void declineAllStrangers();
    void conclude(const SFFlicketTransfer& transfer);
    std::optional<SFFlicketAction> appToAskAbout(const Incoming& incoming) const;
    bool hasQuestion(const Incoming& incoming) const;
    bool isStrangersOffer(const Incoming& incoming) const;
    Incoming* nextToAsk();
    void askNextQuestion();
    void withdrawQuestionAbout(const std::string& identifier);
    void leaveToOthers();
    bool isLeftToOthers(const std::string& identifier);
    void endIfIdle();

    const Accept accept_;
    const Task inputEnded_;
    const std::shared_ptr<Terminal> terminal_ = Terminal::current();
    std::list<Incoming> open_;          // in the order of their arrival
    std::set<std::string> concluded_;   // told, but not yet removed
    std::optional<std::string> asked_;  // the one that the open question is about
    OtherReceivers others_;
    bool othersGoOn_ = false, ending_ = false, someCameInPart_ = false;
    Task ended_;
    SFFlicketTransferObserver observer_;
};
