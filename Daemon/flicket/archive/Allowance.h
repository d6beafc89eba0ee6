#pragma once

#include <map>
#include <mutex>

#include "Daemon/flicket/support/FlicketProtocol.h"
#include "platform/queues/Program.h"

// Something of which strangers may hold only so much together, shared out by their network addresses. When an address
// goes beyond its share, its oldest claim gives way; when all is used up, the oldest of the address that holds most. Of
// equal addresses it is the latest, so whoever comes from ever new addresses displaces himself, and no earlier claim.
// But a claim that is larger than each other of its address is refused rather than served at their cost, and a single
// one may be larger than the share. What has given way still lies there until its claim is closed, and of that there
// may be as much again: then nobody gives way any more. For any thread.
class Allowance {
public:
    struct Claimant {
        std::string address;
        Task giveWay;          // once, on the thread of whoever needs the room; the claim gets nothing more
        bool isKnown = false;  // a contact, or a device of the user's own
    };
    using ClaimID = std::uint64_t;

    Allowance(std::int64_t total, std::int64_t share) : total_(total), share_(share) {}

    ClaimID open(Claimant claimant);
    bool take(ClaimID claim, std::int64_t amount);  // all of it or nothing; nothing for one that is closed or gave way
    void close(ClaimID claim);

private:
    struct Claim {
        Claimant claimant;
        std::int64_t amount = 0;
    };
    using Claims = std::map<ClaimID, Claim>;  // the oldest first

    const std::string* addressBeyondLimit(const Claim& taker) const;
    Claims::iterator claimToGiveWay(const std::string& address, Claims::iterator taker);
    std::int64_t leavingAmount() const;

    const std::int64_t total_, share_;
    std::mutex mutex_;
    Claims claims_, leaving_;
    ClaimID lastClaim_ = 0;
};

// What the transfers of a daemon may take before the user has accepted them: bytes on the disk,
struct UnacceptedAllowance : Allowance {
    explicit UnacceptedAllowance(std::int64_t bytes = kFlicketUnacceptedBytesMax) : Allowance(bytes, bytes) {}
};

// bytes of memory for their announcements, of which one that fills it still fits into a message to an observer,
struct AskAllowance : Allowance {
    explicit AskAllowance(std::int64_t bytes = 12 << 20) : Allowance(bytes, bytes / 2) {}
};

// and questions that wait for an answer.
struct QuestionAllowance : Allowance {
    static constexpr std::int64_t questionsMax = 64, questionsOfAnAddressMax = 16;
    QuestionAllowance() : Allowance(questionsMax, questionsOfAnAddressMax) {}
};

// The program's own of one of these kinds. There are two of each, so that no stranger takes room from a sender whom the
// user knows.
template <class Kind>
std::shared_ptr<Allowance> allowanceFor(const Allowance::Claimant& claimant) {
    struct ForKnownSenders : Kind {};
    if (claimant.isKnown) return Program::current().shared<ForKnownSenders>();
    return Program::current().shared<Kind>();
}
