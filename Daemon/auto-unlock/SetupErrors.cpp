#include "Daemon/auto-unlock/SetupErrors.h"

#include <algorithm>

#include "Daemon/status/Preferences.h"
#include "vuvidir/Localized.h"
#include "vuvidir/SFAutoUnlockErrors.h"
#include "vuvidir/SFUtilities.h"

Error setupErrorWithTexts(std::int64_t code, const SetupTexts& texts) {
    const std::string title = SFLocalizedStringForKey(texts.title);
    return autoUnlockError(code, title,
                           {{SFAutoUnlockManagerErrorTitleKey, title},
                            {SFAutoUnlockManagerErrorBodyKey, SFLocalizedStringForKey(texts.body)}});
}

Error setupErrorForUser(const Error& error) {
    using namespace autoUnlockCode;
    constexpr std::int64_t toldAsTheyAre[] = {watchNotReady, watchNotSignedIn, computerNotSignedIn, noRemoteKey,
                                              watchLacksKey, watchHasOldKey,   internetSharing,     watchTooNew,
                                              wrongPasscode, companionLocked,  noKeysFromCompanion};
    const bool kept = !error || std::ranges::count(toldAsTheyAre, error.code) > 0 ||
                      (error.code == notCloudPaired && IsVelmarInternalBuild());
    return kept ? error : setupErrorWithTexts(error.code, userInfoForNoCommunincation);
}

Error generatedError() {
    const bool noPasscode = booleanValueForPreference("AUGenerateNoPasscode", false);
    const auto error = [](const SetupTexts& texts) {
        return setupErrorWithTexts(autoUnlockCode::watchNotReady, texts);
    };
    if (booleanValueForPreference("AUGenerateNoWristDetection", false))
        return error(noPasscode ? userInfoForNoWristDetectionNoPasscode : userInfoForNoWristDetection);
    if (noPasscode) return error(userInfoForNoPasscode);
    if (booleanValueForPreference("AUGenerateNoCommunication", false)) return error(userInfoForNoCommunincation);
    return {};
}
