#pragma once

#include "platform/settings/Facts.h"

// clang-format off
#define ACCOUNT_FACTS(FACT) \
    FACT(accountName, "account", std::string, "", always, "The user name of the signed-in account; empty: nobody is signed in") \
    FACT(accountIdentifier, "account-id", std::string, "", always, "Its directory identifier") \
    FACT(accountAltQSID, "account-alt-id", std::string, "", always, "Its alternate directory identifier") \
    FACT(accountEmails, "account-emails", Array, {}, always, "Its e-mail addresses, the primary one first") \
    FACT(accountPhones, "account-phones", Array, {}, always, "Its phone numbers") \
    FACT(accountManaged, "account-managed", bool, false, always, "It belongs to a school or a firm")
// clang-format on

FACT_TOPIC(accountTopic, "Account", ACCOUNT_FACTS)
