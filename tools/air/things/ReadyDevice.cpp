#include "tools/air/things/ReadyDevice.h"

#include "platform/log/Log.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/values/Json.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/nearby/StoredKeys.h"

namespace things {

Result<void> ReadyDevice::start() {
    Uuid owner;
    const Bytes key = body_.device.random.bytes(nearby::sessionKeySize);
    TRY(body_.setting.asNearDevice([&]() -> Result<void> {
        owner = Uuid::parse(Facts().get(facts::bluetoothID)).value_or(Uuid());
        return nearby::storePairing(Device::current(), body_.identifier, body_.name, key);
    }));
    TRY(nearby::storePairing(body_.device, owner, {}, key));
    body_.serveSessions();
    service_.activateWithCompletion([this](const Error& failure) {
        if (const Error error = failure ? failure : body_.advertise(bluetooth::Kind::nearbyInfo, description_).error())
            return Terminal::current()->fail(error);
        body_.say("is ready, and takes profiles.");
    });
    return {};
}

Result<void> ReadyDevice::keep(const Bytes& profile) const {
    const Path file = body_.device.folder / "profile";
    if (saveFile_) TRY(replaceFile(*saveFile_, asBytes(json::write(Dictionary{{"profile", profile}}) + "\n")));
    TRY(makeFolders(body_.device.folder));
    TRY(replaceFile(file, profile));
    body_.say(formatText("keeps a profile of %d bytes in %s.", profile.size(), file));
    return {};
}

}  // namespace things
