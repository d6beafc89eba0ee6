#pragma once

#include "tests/beaming/TwoDevices.h"
#include "vuvidir/SFFlicketTransferObserver.h"

enum class Answer { accept, decline, none };

// Somebody with an app that shows incoming transfers, who answers each question in the same way. Used from the test's
// body; it must go before its world does.
class ReceivingUser {
public:
    // What the user has seen of one transfer, through all the lives of the app.
    struct Seen {
        bool isOpen() const;  // it has come to no end

        SFFlicketTransfer record;                    // the latest
        std::vector<SFFlicketTransferState> states;  // each change
        bool dismissed = false;                      // by this user; dismissing is also declining and cancelling
        bool accepted = false;                       // by this user, before any dismissal
        bool lost = false;                           // with its daemon
        int removals = 0;
    };

    explicit ReceivingUser(BeamingDevice& device);
    ~ReceivingUser() { app.kill(); }

    void dismissAll();

    Answer answer = Answer::accept;
    Duration thinkingTime{};
    Task changed = [] {};  // after each piece of news, on the app's main queue
    std::vector<Seen> transfers;
    TestProgram& app;

private:
    void observe();
    std::size_t take(const SFFlicketTransfer& record);
    void updated(const SFFlicketTransfer& record);
    void act(std::size_t index);
    void dismiss(Seen& transfer);
};
