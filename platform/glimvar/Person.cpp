#include "platform/glimvar/Person.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "platform/archive/FolderWriter.h"
#include "platform/libraries/PhotoLibrary.h"
#include "platform/queues/FreeSpace.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"

namespace glimvar {

std::string signedInPersonID() {
    const Facts facts = Facts().snapshot();
    return personIDOf(facts.get(facts::accountName), facts.get(facts::accountIdentifier));
}

std::string ownDeviceID() { return Facts().get(facts::deviceID); }

bool personIDUsesProductionPushEnvironment(const std::string&) {
    return !Defaults(preferenceDomain).boolean("UseDevelopmentPush").value_or(false);
}

bool hasNetworkFor(Realm realm) {
    const Facts facts = Facts().snapshot();
    return !facts.get(facts::airplaneMode) &&
           (facts.get(facts::wifi) || (realm == Realm::albums && facts.get(facts::cellularData)));
}

bool deviceHasEnoughDiskSpaceRemainingToOperate() { return spaceAboveReserve(storeFolder()).valueOr(1) > 0; }

Path storeFolder() { return Device::current().folder / "Store/Glimvar"; }

Path folderOf(Realm realm, const std::string& personID) {
    std::string name;
    for (const unsigned char letter : personID) {
        const bool isPlain = letter < 128 && (std::isalnum(letter) || letter == '-' || letter == '_' || letter == '@');
        name += isPlain ? std::string(1, letter) : formatText("%%%02X", unsigned{letter});
    }
    return storeFolder() / (realm == Realm::stream ? "stream" : "albums") / name;
}

Result<Descriptor> openInPhotoLibrary(const Path& file) {
    const Path library = Program::current().shared<PhotoLibrary>()->folder;
    const Error outside = posixError(posix::notPermitted, "the file is not in the photo library");
    if (file.native().find('\0') != std::string::npos) return outside;
    const Descriptor folder = TRY(openFile(library, O_RDONLY | O_DIRECTORY));
    Descriptor opened = TRY(openBeneath(folder, file.lexically_proximate(library), O_RDONLY | O_NONBLOCK));
    struct stat status;
    if (fstat(opened.get(), &status) || !S_ISREG(status.st_mode)) return outside;
    return opened;
}

}  // namespace glimvar
