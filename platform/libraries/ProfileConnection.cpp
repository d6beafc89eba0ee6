/*
 * Checks that the data is a property list, builds its entry aside and renames it into the folder
 * of waiting profiles, all as one import on the library's queue.
 */
#include "platform/libraries/ProfileConnection.h"

#include "platform/libraries/UnfinishedEntries.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/values/PropertyList.h"

void ProfileConnection::queueFileDataForAcceptance(Uuid identifier, Bytes data, Path originalFileName,
                                                   Completion<void> done) {
    // Just the last part of the given name is used, so its folders play no part in the entry.
    auto store = [this, entry = identifier.text(), data = std::move(data),
                  name = originalFileName.filename()]() -> Result<void> {
        // Parsed for the check alone, and first, so refused data makes no folder.
        TRY(plist::read(data));
        TRY(prepareForItem());
        const auto unfinished = TRY(UnfinishedEntries::make(device_));
        TRY(makeFolders(unfinished->pathOf(entry)));
        TRY(replaceFile(unfinished->pathOf(entry) / name, data));
        return unfinished->finish(entry, folder);
    };
    perform(std::move(store), std::move(done));
}

bool ProfileConnection::isFlicketAppInstallationAllowed() { return Facts().get(facts::appInstallAllowed); }
