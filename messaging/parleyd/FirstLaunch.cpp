#include "messaging/parleyd/FirstLaunch.h"

#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/chatterbase/Names.h"
#include "platform/settings/Defaults.h"

void _setupSnapfind() {
    constexpr const char *done = "DidDoInitialDisableSnapfind", *app = "com.velmar.vexa.tavisk.SnapfindApp";
    const Defaults defaults(kCHBTextAppBundleIdentifier);
    if (defaults.boolean(done).value_or(false)) return;
    messaging_log.info("Disabling Snapfind before they look in their bag");
    (void)defaults.set(done, true);
    recordCall("DeviceManagement", "applyRestrictionDictionary:clientType:clientUUID:",
               {Dictionary{{"union", Dictionary{{"blockedAppBundleIDs", Array{app}}}}}, app, app});
}

void setPreviewTranscodingDefault() {
    constexpr const char* done = "PreviewTranscodingWasInitializedToDefaultValue";
    const Defaults defaults("com.velmar.quillet");
    if (defaults.boolean(done).value_or(false)) return;
    const bool enabled = Defaults("com.velmar.carrier").boolean("EnablePreviewTranscodingQuality").value_or(false);
    messaging_log.info("%{public}@ preview transcoding quality based on carrier preferences.",
                       enabled ? "Enabling" : "Disabling");
    if (defaults.set("PreviewTranscodingEnabled", enabled)) (void)defaults.set(done, true);
}
