/*
 * Keeps the items in a vector and finds keys by a linear search that minds their case. add() drops
 * a key already present, so a=1 followed by a=2 leaves a=1.
 */
#include "platform/dnssd/TxtRecord.h"

#include <algorithm>

#include "platform/values/Check.h"

TxtRecord::TxtRecord(std::initializer_list<Item> items) {
    for (const auto& [key, value] : items) add(key, value);
}

void TxtRecord::add(std::string key, std::string value) {
    if (!contains(key)) items_.emplace_back(std::move(key), std::move(value));
}

TxtRecord::Iterator TxtRecord::find(std::string_view key) const { return std::ranges::find(items_, key, &Item::first); }

const std::string& TxtRecord::at(std::string_view key) const {
    CHECK(contains(key));
    return find(key)->second;
}
