#include "tools/unlock/AutoCommands.h"

#include <algorithm>
#include <cmath>
#include <csignal>

#include "platform/keystore/DeviceLock.h"
#include "platform/log/Log.h"
#include "platform/queues/Signals.h"
#include "platform/settings/Facts.h"
#include "platform/values/Text.h"
#include "tools/cli/Commands.h"
#include "tools/cli/News.h"
#include "tools/cli/SecretInput.h"
#include "tools/cli/Terminal.h"
#include "tools/unlock/UnlockClient.h"
#include "vuvidir/AutoUnlockMetricKeys.h"
#include "vuvidir/SFAutoUnlockErrors.h"

namespace {

using Watches = std::vector<SFAutoUnlockDevice>;

constexpr std::string_view noWatchLine = "No watch can unlock this computer. Both must be signed in to one account.";
constexpr std::string_view autoUnlockOffLine = "Auto-unlock is off.";
constexpr Duration answerWaitMax = 15min;  // longer than all of conveyd's own waits together

std::string listHint() { return cli::toType("unlock auto list") + " shows them."; }

// What helps, for errors whose own text is for developers.
std::string_view adviceOn(std::int64_t code) {
    using namespace autoUnlockCode;
    switch (code) {
        case notPermitted: return "Auto-unlock is forbidden by this computer's management.";
        case noEnabledWatch: return "No watch is enabled.";
        case watchNotReady:
            return "The watch may not unlock computers now. It needs a passcode and wrist detection, must "
                   "not be lost, and its management must allow it.";
        case outOfRange: return "The watch is too far away. Bring it within 3 m.";
        case watchNotFound:
        case proxiedWatchNotFound:
        case proxyFailed:
        case triggerFailed:
        case triggerTimedOut: return "No watch was found. Wear it, unlock it, and bring it near.";
        case watchLockedOnWrist: return "The watch is locked. Unlock it.";
        case watchOffWrist:
        case proxiedWatchOffWrist: return "The watch is not worn. Put it on, and unlock it.";
        case watchLockedOffWrist: return "The watch is neither worn nor unlocked. Put it on, and unlock it.";
        case lidClosed: return "The lid is closed. Open it, or connect a display.";
        case unknownSender:
            return "The watch does not know this computer now. Check that both are signed in to one "
                   "account, and try again.";
        case notFirstUnlocked: return "The watch was not unlocked since it started. Unlock it.";
        case noSessionKey: return "The watch has lost its key for this computer. Enable it again.";
        case noKeysFromCompanion:
            return "The watch cannot get this computer's key from its phone. Unlock the phone, and make "
                   "this its active watch: `device pair activate`.";
        default: return "";
    }
}

std::string wordsFor(const Error& error) {
    using namespace autoUnlockCode;
    const auto is = [&error](std::int64_t code) { return error.is(SFAutoUnlockErrorDomain, code); };
    if ((is(noPasscode) || is(wrongPasscode)) && !DeviceLock().hasPasscode().valueOr(true))
        return withCode("This computer has no passcode. " + cli::toType("device passcode") + " sets one.", error);
    if (is(noPasscode)) return withCode("No passcode was given.", error);
    if (is(noKeysFromCompanion)) return withCode(adviceOn(error.code), error);
    if (const auto* body = error.userInfo.find<std::string>(SFAutoUnlockManagerErrorBodyKey))
        return withCode(error.userInfo.get(SFAutoUnlockManagerErrorTitleKey, "") + " " + *body, error);
    if (error.text.ends_with('.')) return withCode(error.text, error);
    return withCode(error.domain == SFAutoUnlockErrorDomain ? adviceOn(error.code) : "", error);
}

void giveUpInTheEnd() {
    Program::current().mainQueue->after(answerWaitMax, [] { Terminal::current()->fail("conveyd did not answer"); });
}

void withWatches(std::function<void(const Watches&)> use) {
    giveUpInTheEnd();
    withUnlockManager([use](SFUnlockProtocol& manager) {
        manager.eligibleAutoUnlockDevicesWithCompletionHandler([use](const Watches& watches, const Error& error) {
            error ? endWith(cli::failureStatus, wordsFor(error)) : use(watches);
        });
    });
}

// The name of a watch that shares it ends in a description, which may be left out.
bool isNamed(const SFAutoUnlockDevice& watch, const std::string& name) {
    return equalIgnoringCase(watch.uniqueID, name) || watch.name == name ||
           watch.name == name + " " + watch.modelDescription;
}

void withWatch(const std::optional<std::string>& name, std::function<void(const SFAutoUnlockDevice&)> use,
               Task whenNone, Task whenUnknown = nullptr) {
    withWatches([=](Watches watches) {
        if (watches.empty()) return whenNone();
        if (name) std::erase_if(watches, [&](const SFAutoUnlockDevice& watch) { return !isNamed(watch, *name); });
        if (watches.size() == 1) return use(watches.front());
        if (watches.empty() && whenUnknown) return whenUnknown();
        endWith(cli::failureStatus,
                watches.empty() ? "There is no watch " + *name + "." : "Say which watch, by name or identifier.",
                listHint());
    });
}

// Hears of enablings and attempts, whoever has asked for them.
struct DeafClient : SFUnlockClientProtocol {
    void keyDeviceLocked(SFAutoUnlockDevice) override {}
    void enabledDevice(SFAutoUnlockDevice) override {}
    void failedToEnableDevice(SFAutoUnlockDevice, Error) override {}
    void beganAttemptWithDevice(SFAutoUnlockDevice) override {}
};

class EnablingClient final : public DeafClient, public std::enable_shared_from_this<EnablingClient> {
public:
    EnablingClient(SFAutoUnlockDevice watch, SecureBytes passcode)
        : watch_(std::move(watch)), passcode_(std::move(passcode)) {}

    void start() {
        interruptions_ =
            Program::current().shared<Signals>()->handle(SIGINT, Program::current().mainQueue, [this] { cancel(); });
        deviceStop_ = sayWhenDeviceStops();
        ask();
    }

private:
    void ask() {
        withUnlockManager([this](SFUnlockProtocol& manager) {
            manager.enableAutoUnlockWithDevice(watch_, passcode_, shared_from_this());
            if (cancelled_) manager.cancelEnablingAutoUnlockForDevice(watch_);
        });
    }

    void cancel() {
        cancelled_ = true;
        interruptions_.cancel();  // a second Ctrl-C does not wait
        withUnlockManager([this](SFUnlockProtocol& manager) { manager.cancelEnablingAutoUnlockForDevice(watch_); });
    }

    void enabledDevice(SFAutoUnlockDevice) override {
        endWith(EXIT_SUCCESS, "On. " + watch_.name + " now unlocks this computer.");
    }

    void failedToEnableDevice(SFAutoUnlockDevice, Error error) override {
        // What is refused before it begins leaves things as they were.
        const bool isOff = error.domain == SFAutoUnlockErrorDomain && error.code != autoUnlockCode::notPermitted;
        endWith(cancelled_ ? 128 + SIGINT : cli::failureStatus, wordsFor(error), isOff ? autoUnlockOffLine : "");
    }

    // After the end of somebody's attempt conveyd tells us nothing more. A new request joins the running one.
    void completedUnlockWithDevice(SFAutoUnlockDevice) override { ask(); }
    void failedUnlockWithError(Error) override { ask(); }

    const SFAutoUnlockDevice watch_;
    const SecureBytes passcode_;
    bool cancelled_ = false;
    Subscription interruptions_, deviceStop_;
};

struct AttemptingClient final : DeafClient {
    void completedUnlockWithDevice(SFAutoUnlockDevice watch) override {
        const std::optional<double> metres = watch.results.at(SDAutoUnlockManagerMetricDistanceKey).to<double>();
        // Rounded down: less than 3 m is never shown as 3.
        endWith(EXIT_SUCCESS,
                metres ? formatText("Unlocked by %s, %.1f m away.", watch.name, std::floor(*metres * 10) / 10)
                       : formatText("Unlocked by %s.", watch.name));
    }

    void failedUnlockWithError(Error error) override {
        std::string_view state;
        if (error.is(SFAutoUnlockErrorDomain, autoUnlockCode::confirmationFailed))
            state = Facts().isUnlocked() ? "This computer is unlocked all the same." : "This computer is locked.";
        endWith(cli::failureStatus, wordsFor(error), state);
    }
};

// After a disabling of which a part has failed.
void endWithStateOf(const SFAutoUnlockDevice& watch) {
    withWatches([watch](const Watches& watches) {
        const auto now = std::ranges::find(watches, watch.uniqueID, &SFAutoUnlockDevice::uniqueID);
        if (now != watches.end() && now->unlockEnabled)
            return endWith(cli::failureStatus, "That has failed: " + watch.name + " still unlocks this computer.");
        endWith(cli::failureStatus, "Off. " + watch.name + " does not unlock this computer.",
                "But the key store still has a record of it. Turn it off once more to remove that.");
    });
}

}  // namespace

void autoListCommand() {
    withWatches([](const Watches& watches) {
        if (watches.empty()) return endWith(EXIT_SUCCESS, noWatchLine);
        std::size_t width = 0;
        for (const SFAutoUnlockDevice& watch : watches) width = std::max(width, toCodePoints(watch.name).size());
        for (const SFAutoUnlockDevice& watch : watches) {
            const std::string padding(width - toCodePoints(watch.name).size(), ' ');
            Terminal::current()->print(
                formatText("%s%s   %s   %s", watch.name, padding, watch.unlockEnabled ? "on " : "off",
                           watch.placeholder ? "(for a watch that has signed out)" : watch.uniqueID));
        }
        Program::current().exit(EXIT_SUCCESS);
    });
}

void autoEnableCommand(const std::optional<std::string>& name) {
    const auto enable = [](const SFAutoUnlockDevice& watch, SecureBytes passcode) {
        const auto client = std::make_shared<EnablingClient>(watch, std::move(passcode));
        Program::current().publish<EnablingClient>(client);
        client->start();
    };
    withWatch(
        name,
        [enable](const SFAutoUnlockDevice& watch) {
            const Result<SecureBytes> passcode = readSecretLine("Passcode of this computer: ");
            passcode ? enable(watch, *passcode) : Terminal::current()->fail(passcode.error());
        },
        // conveyd knows why there is none: the feature is forbidden, or one of the two is not signed in.
        [enable] { enable({.placeholder = true}, {}); });
}

void autoDisableCommand(const std::optional<std::string>& name) {
    const auto disable = [](const SFAutoUnlockDevice& watch) {
        withUnlockManager([watch](SFUnlockProtocol& manager) {
            manager.disableAutoUnlockForDevice(watch, [watch](bool disabled, const Error& error) {
                if (error.code == autoUnlockCode::noEnabledWatch && !watch.name.empty())
                    return endWith(cli::failureStatus, "There is no watch " + watch.name + ".", listHint());
                if (error) return endWith(cli::failureStatus, wordsFor(error));
                // Without the watch's key there was no record to remove.
                if (!disabled && watch.keyExists) return endWithStateOf(watch);
                endWith(EXIT_SUCCESS, "Off. " +
                                          (watch.name.empty() ? "No watch unlocks" : watch.name + " does not unlock") +
                                          " this computer.");
            });
        });
    };
    // One that is not listed, as while management forbids the feature, may still be on.
    const auto disableUnlisted = [=] { disable({.name = name.value_or("")}); };
    name ? withWatch(name, disable, disableUnlisted, disableUnlisted) : disableUnlisted();
}

void autoAttemptCommand() {
    giveUpInTheEnd();
    withUnlockManager([](SFUnlockProtocol& manager) {
        manager.attemptAutoUnlockWithClientProxy(std::make_shared<AttemptingClient>());
    });
}

void autoStateCommand() {
    giveUpInTheEnd();
    withUnlockManager([](SFUnlockProtocol& manager) {
        manager.autoUnlockStateWithCompletionHandler([](SFAutoUnlockState state, const Error& error) {
            if (error) return endWith(cli::failureStatus, wordsFor(error));
            endWith(EXIT_SUCCESS, state == SFAutoUnlockState::inProgress       ? "An attempt is looking for a watch."
                                  : state == SFAutoUnlockState::watchConnected ? "An attempt has found a watch."
                                                                               : "No attempt is running.");
        });
    });
}
