#include "Daemon/flicket-receive/handlers/SDFlicketHandlerAppPack.h"

#include "platform/apps/AppPacks.h"
#include "platform/filetypes/Types.h"
#include "platform/libraries/ProfileConnection.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/urls/Urls.h"
#include "vuvidir/Logs.h"

namespace {

Result<void> installAppAtURL(const std::string& url) {
    const Error error = installDeveloperAppPack(pathOfFileURL(url).value_or(Path())).error();
    if (error)
        flicket_log.error("Failed to install app with error (%@) for URL %@", error.text, url);
    else
        flicket_log.notice("Succeeded: App install for URL %@", url);
    return error;
}

}  // namespace

// The items come first: the other tests read the disk, and every stranger's question passes here.
bool SDFlicketHandlerAppPack::canHandleTransfer(const AnnouncedItems& items) {
    const auto refuse = [](std::string_view reason) {
        flicket_log.info(reason);
        return false;
    };
    if (!items.isJustFiles()) return refuse("isJustFiles is false");
    if (!items.everyExtension(SFIsAppPack)) return refuse("File is not an app package, handler ignoring...");
    if (Facts().get(facts::demoMode)) return refuse("Device running in store demo mode");
    if (!ProfileConnection::isFlicketAppInstallationAllowed()) return refuse("Flicket app installation not allowed");
    return isPreparedForDevelopment() || refuse("Developer settings bundle does not exist");
}

void SDFlicketHandlerAppPack::triggerImport() {
    const auto installOne = [this](const std::string& url, Succeeded done) {
        inBackground([url] { return installAppAtURL(url); },
                     [this, done](const Result<void>& installed) {
                         if (!installed) noteWhyNotImported(installed.error());
                         done(static_cast<bool>(installed));
                     });
    };
    forEachItem(installOne, [this](bool allInstalled) { complete({.success = allInstalled}); });
}
