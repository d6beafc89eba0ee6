/*
 * Looks up a tuning value, treating an absent bag as an empty one, and logs that spam was
 * reported.
 */
#include "platform/qdn/QDNServerBag.h"

#include "platform/log/Log.h"
#include "platform/settings/AccountFacts.h"

Value QDNServerBag::objectForKey(std::string_view key) const {
    return Facts().get(facts::serverBags).get(std::to_string(type_), Dictionary()).at(key);
}

void QDNReportQuilletSpam(const Value&) { Log{"qdn"}.notice("QDNReportQuilletSpam was called"); }
