#pragma once

#include "platform/values/Error.h"

// Above 99 to the nearest hundred, else to the nearest whole number.
double SDActivityRoundToTwoDigits(double count);

void SDActivityLogEncryptionKeyRequest(bool record, bool success, std::string_view errorDomain, std::int64_t errorCode);
void SDActivityLogReplacementKey(bool oldKeyPresent, std::uint16_t oldKeyCounter, std::uint16_t newKeyCounter,
                                 std::int64_t hoursBetweenCreations);
