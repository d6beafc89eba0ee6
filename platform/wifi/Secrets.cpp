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
    Dictionary item = queryFor(*this);
    const KeychainStatus updated = KeychainItemUpdate(item, {{kKeychainValueData, data}});
    if (updated != kKeychainItemNotFound) return outcomeOf(updated);
    item[kKeychainValueData] = std::move(data);
    return outcomeOf(KeychainItemAdd(item));
}

Result<void> Secret::remove() const { return outcomeOf(KeychainItemDelete(queryFor(*this))); }

}  // namespace wifi
