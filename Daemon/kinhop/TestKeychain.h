#pragma once

#include "platform/database/Database.h"
#include "platform/keychain/KeychainItem.h"
#include "platform/testing/TestDevice.h"
#include "platform/testing/TestDisk.h"

// Makes the device's keychain refuse all writes, as on a full disk, or take them again.
inline void setKeychainRefusesWrites(TestDevice& device, bool refuses) {
    device.run([] {
        const testDisk::Spared spared;
        KeychainItemAdd({{kKeychainClass, kKeychainClassGenericPassword}});
    });  // so that its file is there
    const testDisk::Spared spared;
    sql::Database items = *sql::Database::open(device.device.libraryFolder() / "KeychainItems" / "items.db", {});
    for (const std::string change : {"INSERT", "UPDATE", "DELETE"})
        *items.run(refuses ? "CREATE TRIGGER IF NOT EXISTS no_" + change + " BEFORE " + change +
                                 " ON items BEGIN SELECT RAISE(ABORT, 'full'); END"
                           : "DROP TRIGGER IF EXISTS no_" + change);
}
