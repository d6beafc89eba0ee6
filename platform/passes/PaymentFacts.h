#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define PAYMENT_FACTS(FACT) \
    FACT(paymentAccounts, "payment-accounts", Array, {}, always, "The user's payment accounts with their physical cards; of an activation code only a salted hash") \
    FACT(cardActivationResult, "card-activation-result", std::int64_t, 0, always, "What the issuer answers to the right code: 0 success, 1 error, 3 unavailable, 4 no connection, 5 not shipped")
// clang-format on

FACT_TOPIC(paymentTopic, "Payment", PAYMENT_FACTS)
