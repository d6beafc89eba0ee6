#pragma once

#include "courierd/Part.h"
#include "platform/ether/KeychainMessages.h"
#include "platform/keychain/Replica.h"
#include "platform/queues/Timer.h"

namespace courierd {

// Keeps the device's synced keychain items in step with its account's. It makes one exchange at a time, whenever
// something may have changed on either side, until one leaves nothing to say. A locked device only learns what is
// pending. Its timer runs only after a failure.
class KeychainSync final : public Part {
public:
    static Result<std::unique_ptr<Part>> open(Context& context);
    explicit KeychainSync(Context& context);

    bool isNeeded() const override { return false; }
    void accountChanged() override { sync(); }

private:
    using Exchange = ether::keychainSync::Exchange;
    using Answer = ether::keychainSync::Answer;

    // The facts on which the sync hangs.
    struct Conditions {
        std::string account, accountID;
        Array viewsOff;
        bool hasNetwork = false, unlocked = false;

        static Conditions of(const Device& device);
        bool operator==(const Conditions&) const = default;
    };

    void received(const ether::Frame& frame);
    void sync();
    Result<void> beginExchange();
    Result<void> finishExchange(Exchange exchange, Answer answer);
    void retryAfter(const Result<void>& result);
    ether::Client::Handlers handlers();

    Context& context_;
    Conditions conditions_;
    std::optional<keychain::Replica> replica_;
    std::optional<ether::Client> client_;  // from the first account on
    std::optional<Exchange> underWay_;
    bool isDue_ = false;
    std::set<Bytes> passedOver_;  // keys that are not offered again before the next nudge
    Timer retry_;
    const Subscription factChanges_, itemChanges_;
};

}  // namespace courierd
