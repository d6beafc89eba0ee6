#pragma once

#include "vuvidir/SFBLEScanner.h"

// The remotes of TV boxes that lie within reach, for as long as it lives. Lives on its queue.
class NearRemotes {
public:
    explicit NearRemotes(std::shared_ptr<Queue> queue);
    ~NearRemotes();

    const std::map<Uuid, SFBLEDevice>& devices() const { return proximityDevices_; }

private:
    void proximityChanged(SFBLEDevice sighting);

    SFBLEScanner proximityDiscovery_{bluetooth::Kind::accessory};
    std::map<Uuid, SFBLEDevice> proximityDevices_;
};
