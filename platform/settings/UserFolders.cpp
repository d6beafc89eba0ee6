#include "platform/settings/UserFolders.h"

#include <fcntl.h>

#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"

Path downloadsFolder() {
    const Path chosen = Facts().get(facts::downloadsFolder);
    return chosen.empty() ? Device::current().folder / "Downloads" : chosen;
}

Result<Path> usableDownloadsFolder() {
    Path folder = downloadsFolder();
    if (folder == Device::current().folder / "Downloads") TRY(makeFolders(folder));
    TRY(openFile(folder, O_PATH | O_DIRECTORY));
    return folder;
}

std::optional<Path> nimbrelDriveFolder() {
    const Path folder = Defaults(sharingPreferencesDomain).text("NimbrelDriveFolder").value_or("");
    if (!folder.is_absolute()) return {};
    return folder;
}
