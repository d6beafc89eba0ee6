#pragma once

#include "etherd/Neighbourhood.h"
#include "platform/bluetooth/AttachmentMessages.h"

namespace etherd {

// Knows which accessory touches which device, and carries what the two say. No radio has a part in it, so neither
// distances nor cuts do. Stores nothing.
class AttachmentService final : public Service {
public:
    static constexpr ServiceID id = ServiceID::attachment;

    explicit AttachmentService(Neighbourhood& neighbourhood) : neighbourhood_(neighbourhood) {}

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override;

private:
    struct Place {
        Caller *host = nullptr, *accessory = nullptr;
        ether::attachment::Attached attached;
    };

    void attach(Caller& accessory, ether::attachment::Attached attached);
    void detach(const Caller& accessory);
    void carry(const Caller& from, const ether::attachment::Word& word);

    Neighbourhood& neighbourhood_;
    std::map<DeviceID, Place> places_;
};

}  // namespace etherd
