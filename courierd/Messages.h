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

    void accept(const std::shared_ptr<kondu::Connection>& connection);
    void proceed();
    bool follow(const kondu::Peer& peer, const qdn::Deed& deed);
    void recovered();

    bool hasNumber_ = false;
    Mailroom mailroom_;
    Handout handout_{mailroom_};
    Outbox outbox_{mailroom_};
    Inbox inbox_;
    std::vector<std::weak_ptr<kondu::Connection>> unheard_;  // those of which the disk has not taken all
    const std::shared_ptr<kondu::Listener> listener_;
    Lifetime lifetime_;
};

}  // namespace courierd
