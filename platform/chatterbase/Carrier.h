#pragma once

#include "platform/settings/Facts.h"

// What the carrier allows in an MMS. The fact `carrier` sets any of these, under the names of the fields.
struct IMCarrierSMSUtilities {
    bool enabled = true;
    std::int32_t maximumSlideCount = 10, maximumMessageByteCount = 614'400;
    double maximumVideoDuration = 60, maximumAudioDuration = 60;  // seconds
    bool restrictedModeEnabled = false;

    static constexpr int restrictedLongerSideMax = 1600, restrictedShorterSideMax = 1200;

    static IMCarrierSMSUtilities current(const Facts& facts = Facts());

    static void fields(auto& carrier, auto field) {
        field("enabled", carrier.enabled);
        field("maximumSlideCount", carrier.maximumSlideCount);
        field("maximumMessageByteCount", carrier.maximumMessageByteCount);
        field("maximumVideoDuration", carrier.maximumVideoDuration);
        field("maximumAudioDuration", carrier.maximumAudioDuration);
        field("restrictedModeEnabled", carrier.restrictedModeEnabled);
    }
};

// Whether restricted mode takes such a part: audio, or a JPEG, PNG or GIF of up to 1,600 by 1,200, either way round.
// The size decides nothing, since a picture may still be squeezed.
bool IMMMSPartCanBeSent(std::string_view mimeType, double fileSize, double width, double height);
