#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define DEVICE_FACTS(FACT) \
    FACT(deviceName, "name", std::string, "", always, "What others see this device as; empty: the host name") \
    FACT(deviceClass, "class", std::string, "phone", always, "What kind of device it is", "phone tablet watch tv-box audio-accessory computer") \
    FACT(modelFamily, "model-family", std::int64_t, 0, always, "The family of the hardware model; 3 is the tablet with a stylus") \
    FACT(modelCode, "model-code", std::string, "Linux1,1", always, "The hardware model as a code") \
    FACT(modelName, "model-name", std::string, "Linux computer", always, "The hardware model as people call it") \
    FACT(modelNumber, "model-number", std::string, "", always, "The number under which the model is sold") \
    FACT(enclosureColour, "enclosure-colour", std::string, "1", always, "The colour of its case, as a code") \
    FACT(enclosureMaterial, "enclosure-material", std::int64_t, 1, always, "What its case is made of, as a code") \
    FACT(systemVersion, "system-version", std::string, "5.0.0", always, "The version of its system: major, minor and patch") \
    FACT(systemBuild, "system-build", std::string, "5A100", always, "The build of that version") \
    FACT(deviceID, "device-id", std::string, "", always, "The UUID by which other devices know it; drawn once") \
    FACT(bluetoothID, "bluetooth-id", std::string, "", always, "The UUID under which it is heard on the air; drawn once") \
    FACT(bluetoothAddress, "bluetooth-address", std::string, "", always, "Six bytes in hexadecimal, with colons between; drawn once") \
    FACT(dwelloraID, "dwellora-id", std::string, "", always, "Its identifier among the accessories of a home; empty: none") \
    FACT(wrist, "wrist", std::string, "off", always, "Whether it is worn; undetected while wrist detection is off", "on off undetected") \
    FACT(multicastName, "multicast-name", std::string, "", always, "The name in multicast DNS; empty: the device's name") \
    FACT(netbiosName, "netbios-name", std::string, "", always, "The name in an SMB workgroup; empty: none") \
    FACT(picture, "picture", std::string, "", always, "The file with the picture that others may see; empty: none") \
    FACT(downloadsFolder, "downloads", std::string, "", always, "Where received files go; empty: Downloads in the device's folder") \
    FACT(language, "language", std::string, "en", always, "The user's language; daemons restart when it changes") \
    FACT(country, "country", std::string, "US", always, "Where phone numbers without a country code belong, in two letters") \
    FACT(fennamoorRegion, "fennamoor-region", bool, false, always, "Made for the region whose Wi-Fi is called WLAN and speaks WAPI") \
    FACT(internalBuild, "internal-build", bool, false, always, "Developers' switches are honoured") \
    FACT(demoMode, "demo-mode", bool, false, always, "The device stands in a shop, for demonstration") \
    FACT(keepAwake, "keep-awake", bool, false, always, "The computer is kept from falling asleep while the device is busy") \
    FACT(supportsBeaming, "supports-beaming", bool, true, always, "The device can beam files") \
    FACT(supportsKinvale, "supports-kinvale", bool, true, always, "The device can work together with its user's other devices")
// clang-format on

FACT_TOPIC(deviceTopic, "The device", DEVICE_FACTS)
