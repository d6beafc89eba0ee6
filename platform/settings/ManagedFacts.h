#pragma once

#include "platform/settings/Facts.h"

// A notify name, posted when management has changed a preference.
inline constexpr const char* profileListChangedName = "com.velmar.ManagedConfiguration.profileListChanged";

// clang-format off
#define MANAGED_FACTS(FACT) \
    FACT(eduMode, "edu-mode", bool, false, always, "Several pupils share the device") \
    FACT(beamingAllowed, "beaming-allowed", bool, true, always, "Managed configuration allows beaming") \
    FACT(receivingAllowed, "receiving-allowed", bool, true, always, "Managed configuration allows receiving what others beam") \
    FACT(appInstallAllowed, "app-install-allowed", bool, true, always, "Managed configuration allows installing apps that are beamed") \
    FACT(lessonetEnabled, "lessonet", bool, false, always, "Managed configuration enables beaming within a class") \
    FACT(handoverAllowed, "handover-allowed", bool, true, always, "Managed configuration allows going on with an activity on another device") \
    FACT(hotspotAllowed, "hotspot-allowed", bool, true, always, "Managed configuration allows changing the personal hotspot") \
    FACT(setupAllowed, "setup-allowed", bool, true, always, "Managed configuration allows setting up and repairing devices nearby") \
    FACT(passwordSharingAllowed, "password-sharing-allowed", bool, true, always, "Managed configuration allows sharing Wi-Fi passwords")
// clang-format on

FACT_TOPIC(managedTopic, "Managed configuration", MANAGED_FACTS)
