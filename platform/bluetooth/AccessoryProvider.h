#pragma once

#include "platform/bluetooth/AttachmentMessages.h"
#include "platform/ether/Client.h"
#include "platform/queues/Lifetime.h"

class PowerSourcePublisher;

namespace bluetooth {

// One attach of an accessory; its UID is new each time.
struct Attachment {
    std::string accessoryUID;
    Bytes blePairingUUID;
};

// Called on the provider's queue, never inside a call. A detach comes before the next attach.
class AccessoryProviderDelegate {
public:
    virtual void accessoryAttached(const Attachment& attachment, const Dictionary& info,
                                   const Bytes& supportedPairTypes) = 0;
    virtual void accessoryDetached(const Attachment& attachment) = 0;
    virtual void blePairingStateUpdate(std::uint32_t validMask, bool btRadioOn, int pairingState,
                                       bool pairingModeOn) = 0;
    virtual void blePairingInfoUpdate(const Array& pairInfoList) = 0;
    virtual void blePairingDataUpdate(int pairType, const Bytes& data) = 0;

protected:
    ~AccessoryProviderDelegate() = default;
};

// Tells of the accessory that touches the device, and carries what the two say to prepare a pairing. While a paired one
// is attached, it is a power source. Lives on its queue.
class AccessoryProvider {
public:
    AccessoryProvider(AccessoryProviderDelegate& delegate, std::shared_ptr<Queue> queue);
    ~AccessoryProvider();

    // These do nothing for an attach that has ended.
    void startBLEUpdates(const Attachment& attachment, int pairType);
    void stopBLEUpdates(const Attachment& attachment);
    void sendPairingInfo(const Attachment& attachment, int pairType, const Bytes& address);

private:
    void received(const ether::Frame& frame);
    void heard(const ether::attachment::Word& word);
    void detached();
    void publishPower();

    AccessoryProviderDelegate& delegate_;
    const std::shared_ptr<Queue> queue_;
    std::optional<ether::attachment::Attached> attached_;
    std::unique_ptr<PowerSourcePublisher> power_;
    Subscription pairings_;
    ether::Client neighbourhood_;
};

}  // namespace bluetooth
