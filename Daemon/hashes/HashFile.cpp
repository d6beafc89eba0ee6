/*
 * Settles where the hash file lies, and turns entries into its records and back. encodeRecords
 * makes one or two records of an entry, both around the same text. decodeMediumValue cuts off the
 * byte in front and leaves the rest to decodeRecordValue, so both kinds are split and checked
 * alike.
 */
#include "Daemon/hashes/HashFile.h"

#include "Daemon/hashes/HashingLog.h"
#include "Daemon/hashes/SDFlicketHashError.h"
#include "Daemon/status/FileHelpers.h"
#include "platform/values/Text.h"

namespace {

constexpr const char* currentExtension = "flicket_dbv4";
constexpr const char* oldExtensions[] = {"cdb", "flicket_dbv2", "flicket_dbv3"};

// Backup programs leave out a folder that has this file, with this first line.
constexpr const char* backupTagName = "CACHEDIR.TAG";
constexpr std::string_view backupTag = "Signature: 8a477f597d28d172789f06886806bc55\n";

}  // namespace

CDBDatabaseInfo cdbDatabaseInfo() {
    const Path folder = SDSharingLibraryFolderPath() / flicketHashDBPathComponent;
    return {folder, (folder / flicketHashDBPathComponent).replace_extension(currentExtension)};
}

Result<void> ensureHashDBFolder(const Path& folder) {
    hashing_log(logLevel::debug, "Making Flicket hash DB folder if doesn't exist: %@", folder);
    TRY(makeFolders(folder));
    // A failed check counts as a missing tag, so the tag is then written again. A folder that was
    // there before without one gets it too.
    if (std::error_code problem; std::filesystem::exists(folder / backupTagName, problem)) return {};
    return replaceFile(folder / backupTagName, asBytes(backupTag));
}

void removeOldCDBFiles() {
    Path file = cdbDatabaseInfo().file;
    // This has to come before the loop, which changes the extension of file in place. A failing
    // unlink is passed over, since there is usually nothing to remove.
    unlink((file.native() + ".new").c_str());  // what an earlier version was writing when it was killed
    for (const char* extension : oldExtensions) unlink(file.replace_extension(extension).c_str());
}

void encodeRecords(const SDFlicketHashStoreEntry& entry, std::vector<keyValueFile::Record>& records) {
    const Bytes value = toBytes(entry.value.id + "," + entry.value.field);
    records.push_back({entry.longHash.bytes(), value});
    if (!entry.mediumHash) return;
    records.push_back({entry.mediumHash->shortHash.bytes(), {entry.mediumHash->lastMediumByte}});
    append(records.back().value, value);
}

Result<ContactIDAndField> decodeRecordValue(ByteView value) {
    const std::string_view text = asText(value);
    // Only the first comma separates, so a field may hold more of them: "A1,b,c" gives A1 and
    // "b,c". An empty value has none and fails.
    const std::size_t comma = text.find(',');
    if (comma == text.npos) return hashError(SDFlicketHashError::cdbDecodeSplitCountIncorrect);
    ContactIDAndField decoded{std::string(text.substr(0, comma)), std::string(text.substr(comma + 1))};
    if (!isUtf8(decoded.id)) return hashError(SDFlicketHashError::cdbDecodeContactIDDecodeFailed);
    if (!isUtf8(decoded.field)) return hashError(SDFlicketHashError::cdbDecodeContactFieldDecodeFailed);
    return decoded;
}

Result<MediumValue> decodeMediumValue(ByteView value) {
    if (value.empty()) return hashError(SDFlicketHashError::cdbDecodeSplitCountIncorrect);
    // The byte in front is raw and may itself be 2C, a comma, so it is cut off before the text is
    // split.
    ContactIDAndField rest = TRY(decodeRecordValue(value.subspan(1)));
    return MediumValue{value.front(), std::move(rest)};
}
