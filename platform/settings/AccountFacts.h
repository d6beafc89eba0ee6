#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define ACCOUNT_FACTS(FACT) \
    FACT(accountName, "account", std::string, "", always, "The user name of the signed-in account; empty: nobody is signed in") \
    FACT(accountIdentifier, "account-id", std::string, "", always, "Its directory identifier") \
    FACT(accountAltQSID, "account-alt-id", std::string, "", always, "Its alternate directory identifier") \
    FACT(accountEmails, "account-emails", Array, {}, always, "Its e-mail addresses, the primary one first") \
    FACT(accountPhones, "account-phones", Array, {}, always, "Its phone numbers") \
    FACT(accountFirstName, "account-first-name", std::string, "", always, "Its owner's first name") \
    FACT(accountSignInDate, "account-sign-in-date", std::int64_t, 0, always, "When it last signed in, in milliseconds since 1970") \
    FACT(accountNeedsPassword, "account-needs-password", bool, false, always, "Its services want its password again") \
    FACT(accountMustAcceptTerms, "account-must-accept-terms", bool, false, always, "It has yet to accept the cloud's terms; a reported agreement ends that") \
    FACT(accountManaged, "account-managed", bool, false, always, "It belongs to a school or a firm") \
    FACT(accountSecurityLevel, "account-security-level", std::int64_t, 4, always, "How well its log-in is guarded: 4 by two factors, 0 not known") \
    FACT(cloudPaired, "cloud-paired", bool, true, always, "The account's other devices learn this one's Bluetooth identifier") \
    FACT(keychainViewsOff, "keychain-views-off", Array, {}, always, "The views of the keychain that this device does not sync") \
    FACT(serverBags, "server-bags", Dictionary, {}, always, "What the messaging servers set: a dictionary under each type, 0 and 1")
// clang-format on

FACT_TOPIC(accountTopic, "Account", ACCOUNT_FACTS)

namespace facts {
// The views in which the keys of auto-unlock travel: the older and the newer one.
inline constexpr std::string_view kinvaleUnlockView = "KinvaleUnlock", autoUnlockView = "AutoUnlock";
}  // namespace facts

namespace facts {
// A notify name, posted when a fact whose name begins with "account" is set.
inline constexpr const char* accountChangedName = "com.velmar.device.accountChanged";
}  // namespace facts
