#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define BROWSING_FACTS(FACT) \
    FACT(browseDomains, "browse-domains", Array, Array(), always, "Domains that are offered for browsing besides those announced: [\"office.example\"]")
// clang-format on

FACT_TOPIC(browsingTopic, "Browsing", BROWSING_FACTS)
