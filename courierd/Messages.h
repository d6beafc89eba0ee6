#pragma once

#include "courierd/Handout.h"
#include "courierd/Inbox.h"
#include "platform/kondu/Listener.h"

namespace courierd {

// The device's end of device messages: the service that its programs' QDN objects connect to, over outbox and inbox.
class Messages final : public Part {
public:
    static Result<std::unique_ptr<Part>> open(Context& context);
    Messages(Context& context, std::unique_ptr<ether::Spool> spool);

    bool isNeeded() const override;
    void accountChanged() override;
    void phoneNumberChanged() override;
    void peersChanged() override;

private:
    class Session;

    // What the disk has not taken, with the account that it was sent from.
    struct Unposted {
        const ether::Envelope& envelope() const { return posting.envelopes.front(); }

        qdn::Posting posting;
        std::string account;
    };

    void accept(const std::shared_ptr<kondu::Connection>& connection);
    void proceed();
    std::optional<ether::Outcome> post(qdn::Posting posting);
    void postAgain();
    bool isHeldUp(const ether::Envelope& envelope) const;
    bool isAllStored() const { return undone_.empty() && unposted_.empty(); }
    bool follow(const kondu::Peer& peer, const qdn::Deed& deed);
    void recovered();

    bool hasNumber_ = false;
    Mailroom mailroom_;
    Handout handout_{mailroom_};
    Outbox outbox_{mailroom_};
    Inbox inbox_;
    std::map<qdn::Deed, kondu::Peer> undone_;  // what the disk has not taken either
    std::vector<Unposted> unposted_;
    const std::shared_ptr<kondu::Listener> listener_;
    Lifetime lifetime_;
};

}  // namespace courierd
