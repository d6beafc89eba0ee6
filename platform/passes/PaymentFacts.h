#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define PAYMENT_FACTS(FACT) \
    FACT(paymentAccounts, "payment-accounts", Array, {}, always, "The user's payment accounts with their physical cards; of an activation code only a salted hash") \
    FACT(cardActivationResult, "card-activation-result", std::int64_t, 0, always, "What the issuer answers to the right code: 0 success, 1 error, 3 unavailable, 4 no connection, 5 not shipped") \
    FACT(paymentService, "payment-service", std::string, "up", always, "How the bank's server takes an answer; slow takes 3 s", "up failing slow") \
    FACT(paymentProducts, "payment-products", Array, {}, always, "The cards that payment setup offers, with the addresses of their pictures") \
    FACT(locationAuthorization, "location-authorization", std::string, "when-in-use", always, "When the wallet may know where it is", "not-determined when-in-use always denied") \
    FACT(secureElement, "secure-element", bool, true, always, "The device has the chip that pays") \
    FACT(failForward, "fail-forward", bool, false, always, "That chip is being updated, and the wallet leaves the side button alone") \
    FACT(faceRecognition, "face-recognition", bool, false, always, "The device knows its owner's face, and a double press of the side button pays")
// clang-format on

FACT_TOPIC(paymentTopic, "Payment", PAYMENT_FACTS)
