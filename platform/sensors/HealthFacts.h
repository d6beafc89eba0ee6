#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define HEALTH_FACTS(FACT) \
    FACT(wifiHealth, "wifi-health", std::int64_t, 1, always, "How the Wi-Fi does: 0 unknown, 1 good, 2 bad, 3 its 802.1x login fails") \
    FACT(vpnError, "vpn-error", std::string, "", always, "Why the firm's VPN last went down, as DOMAIN:CODE, such as IPsec:21; empty: it did not") \
    FACT(storeAccount, "store-account", bool, true, always, "An account is signed in to the media store")
// clang-format on

FACT_TOPIC(healthTopic, "What may need a repair", HEALTH_FACTS)
