#pragma once

#include "Daemon/auto-unlock-keys/SDAutoUnlockMessages.h"
#include "platform/wifi/LinkInformation.h"

// Between the link information as the Wi-Fi device tells it and an encoded SDAutoUnlockWiFiZPLKInfo.
std::optional<Bytes> SDAutoUnlockZPLKInfoDataForDictionary(const std::optional<Dictionary>& linkInfo);
std::optional<Dictionary> SDAutoUnlockZPLKInfoDictionaryForData(ByteView data);  // nothing when they do not decode

// Equal information gives an equal identifier.
SDAutoUnlockZPLKInfoCache SDAutoUnlockZPLKInfoCacheForDictionary(const Dictionary& linkInfo);
