#pragma once

#include "vuvidir/SFNearbyClient.h"

enum SFAlertType : std::uint32_t {
    SFAlertTypeUnspecified = 0,
    SFAlertTypeQuilletMessage = 1,
    SFAlertTypePhoneCall = 2,
    SFAlertTypeSMS = 3,
};

// Asks whether this device, among its user's, is the one to alert to a message or call. Needs kSFEntitlementClient.
class SFCoordinatedAlertRequest final : public SFNearbyClient {
public:
    std::uint32_t alertType = SFAlertTypeUnspecified;
    // Runs once. Beside an error the best is this device: an alert too many is better than none.
    std::function<void(bool bestIsMe, Error)> completionHandler;

    void start();
};
