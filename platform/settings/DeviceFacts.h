#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define DEVICE_FACTS(FACT) \
    FACT(deviceName, "name", std::string, "", always, "What others see this device as; empty: the host name") \
    FACT(deviceClass, "class", std::string, "phone", always, "phone, tablet, watch, tv-box, audio-accessory or computer") \
    FACT(modelCode, "model-code", std::string, "Linux1,1", always, "The hardware model as a code") \
    FACT(modelName, "model-name", std::string, "Linux computer", always, "The hardware model as people call it") \
    FACT(multicastName, "multicast-name", std::string, "", always, "The name in multicast DNS; empty: the device's name") \
    FACT(netbiosName, "netbios-name", std::string, "", always, "The name in an SMB workgroup; empty: none") \
    FACT(picture, "picture", std::string, "", always, "The file with the picture that others may see; empty: none") \
    FACT(downloadsFolder, "downloads", std::string, "", always, "Where received files go; empty: Downloads in the device's folder") \
    FACT(language, "language", std::string, "en", always, "The user's language; daemons restart when it changes") \
    FACT(country, "country", std::string, "US", always, "Where phone numbers without a country code belong, in two letters") \
    FACT(fennamoorRegion, "fennamoor-region", bool, false, always, "Made for the region whose Wi-Fi is called WLAN and speaks WAPI") \
    FACT(internalBuild, "internal-build", bool, false, always, "Developers' switches are honoured") \
    FACT(supportsBeaming, "supports-beaming", bool, true, always, "The device can beam files") \
    FACT(supportsKinvale, "supports-kinvale", bool, true, always, "The device can work together with its user's other devices")
// clang-format on

FACT_TOPIC(deviceTopic, "The device", DEVICE_FACTS)
