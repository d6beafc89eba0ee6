#pragma once

#include "courierd/pairing/PairingBook.h"
#include "platform/ether/Client.h"
#include "platform/pairing/PairingMessages.h"
#include "platform/queues/Timer.h"

namespace pairing {

// One side of one attempt to pair. The watch takes each stage first, so it is ready for whatever the phone's programs
// do at theirs:
//
//     watch   listed             configuring                      paired
//     phone          listed ->               configuring ... committing ->      paired
//
// Lives on the main queue.
class Attempt {
public:
    static constexpr Duration answerLimit = 30s;

    enum class Role { phone, watch };
    using Done = std::function<void(const Error&)>;  // once; it may destroy the attempt

    Attempt(std::shared_ptr<Queue> queue, Book& book, Role role, const Uuid& code, Duration configureTime, Done done);

    void abort(const std::string& reason);

private:
    void received(const ether::Frame& frame);
    Result<void> met(const ether::pairings::Met& met);
    Result<void> list();
    Result<void> followPhone(Stage asked);
    Result<void> followWatch(Stage reached);
    Result<void> timeIsUp();
    std::optional<Stage> stage() const;  // nothing: not listed yet
    void settle(const Result<void>& step);

    Book& book_;
    const Role role_;
    const Duration configureTime_;
    Done done_;
    std::optional<ether::pairings::Met> met_;
    Timer timer_;
    ether::Client client_;
};

}  // namespace pairing
