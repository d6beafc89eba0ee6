#pragma once

#include "Daemon/hashes/ContactHashValues.h"
#include "platform/database/KeyValueFile.h"

// Where the contact hash file lies, and its records. The length of the key tells their kind:
//
//     long     the 32 bytes of the long hash   ->  identifier "," field
//     medium   the 2 bytes of the short hash   ->  the third byte of the medium hash, identifier "," field

inline constexpr std::string_view flicketHashDBPathComponent = "FlicketHashDB";

struct CDBDatabaseInfo {
    Path folder, file;
};
CDBDatabaseInfo cdbDatabaseInfo();

Result<void> ensureHashDBFolder(const Path& folder);  // makes it, and marks it as excluded from backups
void removeOldCDBFiles();                             // those of earlier versions

void encodeRecords(const SDFlicketHashStoreEntry& entry, std::vector<keyValueFile::Record>& records);  // appends them

Result<ContactIDAndField> decodeRecordValue(ByteView value);

struct MediumValue {
    std::uint8_t lastMediumByte;
    ContactIDAndField value;
};
Result<MediumValue> decodeMediumValue(ByteView value);
