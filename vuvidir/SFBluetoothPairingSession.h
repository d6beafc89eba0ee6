#pragma once

#include "platform/bluetooth/Link.h"
#include "platform/bluetooth/Scanner.h"
#include "platform/queues/Timer.h"
#include "platform/values/Result.h"
#include "vuvidir/SFNearbyClient.h"

// Pairs headphones or earbuds, which need no code, and enters them in the device's list of paired things. The accessory
// must be near and want pairing.
class SFBluetoothPairingSession final : public SFNearbyClient {
public:
    std::string deviceAddress;  // as formattedBluetoothAddress() writes it

    // Once. kSFStatusParameter: that is no address. kSFStatusWrongState: the accessory has refused. kSFStatusEnded: it
    // has gone. kSFStatusTimeout: it was not found, or has not answered, within 30 s.
    Completion completionHandler;

    void activate();
    const std::string& name() const { return name_; }  // the accessory's, after a success

private:
    void found(const bluetooth::Sighting& sighting);
    Result<void> answered(const Bytes& packet);
    void complete(const Error& error);
    void stopped() override;

    Bytes address_;
    std::string name_;
    std::optional<bluetooth::Scanner> scanner_;
    std::unique_ptr<bluetooth::Link> link_;
    std::optional<Timer> timeout_;
};
