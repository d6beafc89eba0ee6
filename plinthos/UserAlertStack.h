/*
 * Declares a stack that keeps unanswered alerts in a map sorted by number, so its first entry is
 * the one on show.
 */
#pragma once

#include <map>

#include "platform/alerts/UserAlerts.h"
#include "platform/kondu/Peer.h"
#include "plinthos/Compositor.h"

// The user alerts. The oldest shows, the others wait behind it.
class UserAlertStack {
public:
    using Answered = kondu::Reply<UserAlert::Answer, Error>;

    explicit UserAlertStack(Compositor& compositor) : compositor_(compositor) {}

    // Cancelling takes it back.
    Subscription show(const UserAlert& alert, const kondu::Peer& requester, Answered answered);
    void dismissAll();

private:
    struct Question {
        // The peer number of the program that asked, counted against that program's limit.
        std::uint64_t requester;
        Answered answered;
        std::unique_ptr<Layer> layer;
    };

    void answer(std::uint64_t number, UserAlert::Answer answer);

    Compositor& compositor_;
    std::map<std::uint64_t, Question> questions_;
    // Raised before use, so the first alert is number 1.
    std::uint64_t lastNumber_ = 0;
    Lifetime lifetime_;
};
