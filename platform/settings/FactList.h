#pragma once

// Every fact of a device: FACT(constant, name, kind, default, lasts, meaning).
// The kind is bool, std::int64_t, std::string, Array or Dictionary. A fact lasts `always`, or `untilRestart` of the
// device. The defaults are those of a Linux computer.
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
    FACT(supportsKinvale, "supports-kinvale", bool, true, always, "The device can work together with its user's other devices") \
    FACT(lockState, "lock-state", std::int64_t, 0, always, "The key bag: 0 unlocked, 1 locked, 2 locking, 3 disabled") \
    FACT(unlockedSinceBoot, "unlocked-since-boot", bool, false, untilRestart, "Set by itself when the key bag leaves the state unlocked") \
    FACT(escrowRecordsDropped, "escrow-records-dropped", bool, false, untilRestart, "Set by the key store: no peer unlocks the key bag until it was unlocked here again") \
    FACT(uiLocked, "ui-locked", bool, false, always, "The lock screen is up") \
    FACT(screenOn, "screen", bool, true, always, "The screen is on") \
    FACT(asleep, "asleep", bool, false, untilRestart, "The system has announced that it sleeps") \
    FACT(displayLayout, "display-layout", Array, {}, untilRestart, "What the system shows, by element or bundle identifier") \
    FACT(quickPanel, "quick-panel", bool, false, untilRestart, "The quick-settings panel is on screen") \
    FACT(wifi, "wifi", bool, true, always, "Wi-Fi is on") \
    FACT(wifiCapabilities, "wifi-capabilities", Array, {}, always, "What the Wi-Fi device can do, as numbers: 58 is ranging") \
    FACT(bluetooth, "bluetooth", bool, true, always, "Bluetooth is on") \
    FACT(zplkState, "zplk-state", Dictionary, {}, untilRestart, "The peer-to-peer link: ZPLK_INFO, and its peers under ZPLK_PEERS") \
    FACT(carSession, "car-session", std::string, "none", untilRestart, "In-car projection: none, wired or wireless") \
    FACT(airplaneMode, "airplane-mode", bool, false, always, "Airplane mode is on") \
    FACT(cellularData, "cellular-data", bool, false, always, "Cellular data is on") \
    FACT(cellularStatus, "cellular-status", Dictionary, {}, always, "Indicator, IndicatorOverride, RadioTechnology, LTEShownAs4G, SignalStrength") \
    FACT(simStatus, "sim", std::string, "absent", always, "absent, locked or ready") \
    FACT(accountName, "account", std::string, "", always, "The user name of the signed-in account; empty: nobody is signed in") \
    FACT(accountIdentifier, "account-id", std::string, "", always, "Its directory identifier") \
    FACT(accountAltQSID, "account-alt-id", std::string, "", always, "Its alternate directory identifier") \
    FACT(accountEmails, "account-emails", Array, {}, always, "Its e-mail addresses, the primary one first") \
    FACT(accountPhones, "account-phones", Array, {}, always, "Its phone numbers") \
    FACT(accountManaged, "account-managed", bool, false, always, "It belongs to a school or a firm") \
    FACT(eduMode, "edu-mode", bool, false, always, "Several pupils share the device") \
    FACT(beamingAllowed, "beaming-allowed", bool, true, always, "Managed configuration allows beaming") \
    FACT(receivingAllowed, "receiving-allowed", bool, true, always, "Managed configuration allows receiving what others beam") \
    FACT(lessonetEnabled, "lessonet", bool, false, always, "Managed configuration enables beaming within a class") \
    FACT(hotspotAllowed, "hotspot-allowed", bool, true, always, "Managed configuration allows changing the personal hotspot") \
    FACT(passwordSharingAllowed, "password-sharing-allowed", bool, true, always, "Managed configuration allows sharing Wi-Fi passwords")

// clang-format on
