#include "tools/air/things/ReadyDevice.h"

#include "platform/log/Log.h"
#include "platform/values/Json.h"
#include "tools/cli/Terminal.h"

namespace things {

Result<void> ReadyDevice::start() {
    TRY(body_.setting.enterAsPaired({{.identifier = body_.identifier, .name = body_.name, .address = body_.address}}));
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
