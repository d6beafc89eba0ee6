#include "Daemon/auto-unlock/FakedAttempt.h"

#include "Daemon/auto-unlock-keys/SDAutoUnlockTrialAuthorization.h"
#include "Daemon/auto-unlock/AttemptCircumstances.h"
#include "Daemon/auto-unlock/AttemptTestMode.h"
#include "Daemon/auto-unlock/AutoUnlockObservers.h"
#include "platform/keystore/Vaultine.h"
#include "platform/queues/Device.h"
#include "vuvidir/AutoUnlockMetricKeys.h"
#include "vuvidir/Logs.h"
#include "vuvidir/Queues.h"
#include "vuvidir/SFAutoUnlockErrors.h"

namespace {

constexpr double testModeSeconds = 2;

Error testModeFailure() { return autoUnlockError(autoUnlockCode::requestFailed, "Test mode failure"); }

// Answers the hint token, which only an authorization has.
Result<Bytes> useTestPasscode(AttemptType type, const std::optional<Bytes>& externalVCMContext) {
    const std::optional<std::string> passcode = SDAutoUnlockTestModePasscode();
    if (!passcode) {
        auto_unlock_log.error("Test Mode: Passcode missing for test mode");
        return autoUnlockError(autoUnlockCode::testMode, "Missing passcode");
    }
    if (type == AttemptType::unlock) {
        if (VTNUnlockDevice(asBytes(*passcode)) != kVTNSuccess) return testModeFailure();
        auto_unlock_log.notice("Test Mode: Unlocked keybag");
        return Bytes();
    }
    if (const auto token = SDAutoUnlockTestAuthorizationSession(*passcode, externalVCMContext)) {
        auto_unlock_log.notice("Test Mode: Token: %{public}@", Value(*token));
        return *token;
    }
    auto_unlock_log.error("Test Mode: Unable to create hint token");
    return autoUnlockError(autoUnlockCode::noAuthorizationToken, "Missing authorization token");
}

}  // namespace

bool isFakedInTestMode(AttemptType type) {
    return (type == AttemptType::unlock && SDAutoUnlockTestModeEnabled()) ||
           (type == AttemptType::authorization && SDAutoUnlockAuthorizationTestModeEnabled());
}

void generateAttemptForType(AttemptType type, std::optional<Bytes> externalVCMContext, const AutoUnlockContext& context,
                            const AutoUnlockObservers& observers) {
    auto_unlock_log.notice("Test mode attempt");
    const SFAutoUnlockDevice watch{
        .uniqueID = Device::current().random.uuid().text(), .name = "Cuffin", .modelName = "Cuffin"};
    observers.notifyObserverOfAttemptBeganWithDevice(watch);

    const AttemptCircumstances circumstances = AttemptCircumstances::now();
    const double seconds = SDAutoUnlockTestModeDuration().value_or(testModeSeconds);
    const auto end = [=, &observers] {
        Dictionary results{{SDAutoUnlockManagerMetricDeviceIDKey, watch.uniqueID},
                           {SDAutoUnlockManagerMetricTimeKey, seconds}};
        const auto fail = [&](const Error& recorded, const Error& told) {
            results.merge(circumstances.baseResultsDictionaryForError(recorded));
            observers.notifyObserversOfUnlockFailureWithResults(results, told);
        };
        if (SDAutoUnlockTestModeShouldFail())
            return fail(
                autoUnlockError(autoUnlockCode::testMode, SDAutoUnlockTestModeFailureString().value_or("Test Mode")),
                testModeFailure());
        const Result<Bytes> hintToken = useTestPasscode(type, externalVCMContext);
        if (!hintToken) return fail(hintToken.error(), hintToken.error());

        SFAutoUnlockDevice device = watch;
        device.hintToken = *hintToken;
        device.results = results;
        device.results.merge(circumstances.results());
        device.results[SDAutoUnlockManagerMetricSuccessKey] = true;
        observers.notifyObserversOfUnlockCompletionWithDevice(device);
    };
    SFMainQueue()->after(fromSeconds(seconds), context.whileAlive(end));
}
