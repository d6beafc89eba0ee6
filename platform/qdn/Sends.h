#pragma once

#include <map>
#include <set>

#include "platform/qdn/CourierProtocol.h"
#include "platform/queues/Time.h"

namespace qdn {

// The sends that a program has accepted and not yet reported, and who waits for a receipt. Only book-keeping; its
// Exchange guards it.
class Sends {
public:
    struct Send {
        std::uint64_t service;
        Posting posting;  // loses its payload when courierd has it
        Instant deadline;
        std::size_t size = posting.payload.size();
        bool stored = false;

        const ether::Envelope& envelope() const { return posting.envelopes.front(); }
    };

    void add(Send send);
    bool hasRoom(const std::string& topic, std::size_t size, std::uint64_t leftByOthers) const;  // see backlogName()

    // What is to be handed to courierd now: in order, and only so much that it is never dropped for not reading.
    const Posting* nextToPost();
    void stored(const std::string& key);
    void postAgain();

    std::optional<Send> take(const std::string& key);
    const Send* firstToExpire() const;

    void awaitReceipt(const Send& send);
    std::uint64_t takeReceiptsService(const std::string& key);  // 0: none of this program's

    std::vector<std::string> keysOf(std::string_view beginning) const;  // of an identifier
    std::vector<std::string> keys() const;  // of all that a report or a receipt may come for
    bool empty() const { return sends_.empty(); }

private:
    struct Load {
        std::size_t letters = 0, bytes = 0;
    };

    std::uint64_t lastNumber_ = 0, lastPosted_ = 0;
    std::map<std::uint64_t, Send> sends_;
    std::map<std::string, std::uint64_t> numbers_;
    std::set<std::pair<Instant, std::uint64_t>> deadlines_;
    std::map<std::string, Load> loads_;
    std::size_t bytesUnderWay_ = 0;
    std::map<std::string, std::uint64_t> awaitingReceipt_;
};

}  // namespace qdn
