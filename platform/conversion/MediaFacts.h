#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define MEDIA_FACTS(FACT) \
    FACT(heifImages, "heif-images", bool, true, always, "The device can show HEIF images; else senders convert them") \
    FACT(hevcVideos, "hevc-videos", bool, true, always, "The device can show HEVC videos; else senders convert them") \
    FACT(keepOriginals, "keep-originals", bool, false, always, "Photos and videos are sent as they are, also to a device that cannot show them")
// clang-format on

FACT_TOPIC(mediaTopic, "Photos and videos", MEDIA_FACTS)
