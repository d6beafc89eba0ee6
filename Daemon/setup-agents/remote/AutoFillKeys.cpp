#include "Daemon/setup-agents/remote/AutoFillKeys.h"

#include "Daemon/setup-agents/remote/AutoFillLog.h"
#include "platform/keychain/KeychainItem.h"

void ensureKeychainCleaned() {
    autoFillLog.info("Cleaning up old keys");
    Value found;
    const KeychainStatus status =
        KeychainItemCopyMatching({{kKeychainClass, kKeychainClassKey},
                                  {kKeychainAttrAccessGroup, "com.velmar.sharing.roamlypasswordsharing"},
                                  {kKeychainReturnAttributes, true},
                                  {kKeychainReturnPersistentRef, true},
                                  {kKeychainMatchLimit, kKeychainMatchLimitAll}},
                                 &found);
    if (status != kKeychainSuccess) return autoFillLog.error("### Error fetching keys: %@", statusError(status));

    const Date now = Device::current().engine.wallTime();
    for (const Value& item : found.to<Array>().value_or(Array())) {
        const Dictionary attributes = item.to<Dictionary>().value_or(Dictionary());
        const Date* endDate = attributes.find<Date>(kKeychainAttrEndDate);
        const Bytes* reference = attributes.find<Bytes>(kKeychainValuePersistentRef);
        if (!endDate || *endDate >= now || !reference) continue;
        logPrint(autoFillLog, logLevel::verbose, "Should delete item with end date: %@ and persistent ref: %@",
                 *endDate, toHex(*reference));
        const KeychainStatus deleted = KeychainItemDelete({{kKeychainValuePersistentRef, *reference}});
        if (deleted != kKeychainSuccess)
            autoFillLog.error("### Deleting %@ error: %@", toHex(*reference), statusError(deleted));
    }
}
