#pragma once

#include "platform/values/Result.h"
#include "platform/values/Value.h"

// The keychain items of hand-over. A base dictionary holds the attributes that find one.
namespace kinhop::keychain {

Dictionary baseDictWrappingKey();  // synced, and only read here
Dictionary baseDictEncryptionKey();
Dictionary baseDictDecryptionKeyForDeviceIdentifier(const std::string& device);

std::optional<Bytes> loadKeyDataRepresentationWithBaseDict(Dictionary baseDict);
bool saveKeyDataRepresentation(const Bytes& data, const Dictionary& baseDict);

bool deleteEncryptionAndDecryptionKeys();  // also true when there were none
std::vector<Dictionary> allKeys();         // their attributes

}  // namespace kinhop::keychain
