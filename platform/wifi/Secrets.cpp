#include "platform/wifi/Secrets.h"

#include "platform/keychain/KeychainItem.h"
#include "platform/wifi/NetworkKey.h"

namespace wifi {
namespace {

Dictionary queryFor(const Secret& secret) {
    return {{kKeychainClass, kKeychainClassGenericPassword},
            {kKeychainAttrAccessGroup, "com.velmar.wifi"},
            {kKeychainAttrService, secret.service},
            {kKeychainAttrAccount, secret.account}};
}

KeychainStatus add(const Secret& secret, Bytes data) {
    Dictionary item = queryFor(secret);
    item[kKeychainValueData] = std::move(data);
    return KeychainItemAdd(item);
}

Result<void> outcomeOf(KeychainStatus status) {
    if (status == kKeychainSuccess) return {};
    return statusError(status == kKeychainItemNotFound ? kWiFiNotFoundErr : status,
                       std::string(KeychainStatusText(status)));
}

}  // namespace

Result<Bytes> Secret::read() const {
    Dictionary query = queryFor(*this);
    query[kKeychainReturnData] = true;
    Value data;
    TRY(outcomeOf(KeychainItemCopyMatching(query, &data)));
    return data.to<Bytes>().value_or(Bytes());
}

Result<void> Secret::write(Bytes data) const {
    const KeychainStatus added = add(*this, data);
    if (added != kKeychainDuplicateItem) return outcomeOf(added);
    return outcomeOf(KeychainItemUpdate(queryFor(*this), {{kKeychainValueData, std::move(data)}}));
}

Result<void> Secret::addUnlessStored(Bytes data) const {
    const KeychainStatus added = add(*this, std::move(data));
    return outcomeOf(added == kKeychainDuplicateItem ? kKeychainSuccess : added);
}

Result<void> Secret::remove() const { return outcomeOf(KeychainItemDelete(queryFor(*this))); }

}  // namespace wifi
