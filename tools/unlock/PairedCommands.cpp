#include "tools/unlock/PairedCommands.h"

#include <csignal>

#include "platform/keystore/DeviceLock.h"
#include "platform/pairing/ZUDudiveDodoziDazazere.h"
#include "platform/qdn/QDNDevice.h"
#include "platform/queues/Signals.h"
#include "platform/settings/DeviceFacts.h"
#include "tools/cli/Commands.h"
#include "tools/cli/SecretInput.h"
#include "tools/cli/Terminal.h"
#include "tools/unlock/UnlockClient.h"
#include "vuvidir/Errors.h"

namespace {

const std::string pairedDevice(QDNDefaultPairedDevice);

std::string wordsOnWatch(const Error& error) {
    const bool isAboutPasscode = error.code == kSFUnlockErrorGeneric || error.code == kSFUnlockErrorInvalidParameters;
    if (isAboutPasscode && !DeviceLock().hasPasscode().valueOr(true))
        return "This watch has no passcode. " + cli::toType("device passcode") + " sets one.";
    if (error.text == kSFUnlockPasscodeRefusedText) return "The passcode was not accepted.";
    switch (error.code) {
        case kSFUnlockErrorLocked: return "Unlock the phone first.";
        case kSFUnlockErrorNoPasscode: return "The phone has no passcode.";
        case kSFUnlockErrorBadDevice:
            return "No phone is paired, or it has another active watch, which `device pair activate WATCH` changes "
                   "there.";
        case kSFUnlockErrorSendFailed:
        case kSFUnlockErrorNoResponse: return "The phone did not answer.";
        case kSFUnlockErrorInvalidParameters: return "No passcode was given.";
        default: return "";
    }
}

std::string_view wordsOnPhone(const Error& error) {
    switch (error.code) {
        case kSFUnlockErrorDisabled: return "Unlocking is off.";
        case kSFUnlockErrorBadMessage:
        case kSFUnlockErrorNoResponse:
        case kSFUnlockErrorNoState: return "The watch did not answer.";
        default: return Facts().isUnlocked() ? "" : "Unlock the phone first.";
    }
}

// Whether unlocking is on after a failed change depends on how far that came, so this device is asked.
void endWithFailureAndState(const std::string& words, const Error& error) {
    if (error.domain != SFUnlockErrorDomian || error.code == kSFUnlockErrorNotPermitted)
        return endWith(cli::failureStatus, words);
    withUnlockManager([words](SFUnlockProtocol& manager) {
        manager.unlockEnabledWithDevice(pairedDevice, [words](bool enabled, const Error& failure) {
            endWith(cli::failureStatus, words, failure ? "" : enabled ? "Unlocking is on." : "Unlocking is off.");
        });
    });
}

void showStateOnWatch(SFUnlockProtocol& manager) {
    manager.unlockEnabledWithDevice(pairedDevice, [](bool enabled, const Error& error) {
        if (error) return endWith(cli::failureStatus, withCode({}, error));
        endWith(EXIT_SUCCESS, enabled ? "On." : "Off.");
    });
}

void showStateOnPhone(SFUnlockProtocol& manager) {
    manager.unlockStateForDevice(pairedDevice, [](const std::optional<SFUnlockState>& state, const Error& error) {
        if (!state) return endWith(cli::failureStatus, withCode(wordsOnPhone(error), error));
        endWith(EXIT_SUCCESS,
                std::string(state->unlockEnabled ? "On. " : "Off. ") +
                    (state->remotePasscodeEnabled ? "The watch has a passcode." : "The watch has no passcode."));
    });
}

void turnOff(int status) {
    withUnlockManager([status](SFUnlockProtocol& manager) {
        manager.disableUnlockWithDevice(pairedDevice, [status](bool disabled, const Error& error) {
            if (!disabled) return endWithFailureAndState(withCode({}, error), error);
            endWith(status, "Off. Unlocking the phone does not unlock the watch.");
        });
    });
}

}  // namespace

void enableCommand() {
    const Result<SecureBytes> typed = readSecretLine("Passcode of this watch: ");
    if (!typed) return Terminal::current()->fail(typed.error());
    // conveyd would go on without this command.
    const auto interruptions = std::make_shared<Subscription>(Program::current().shared<Signals>()->handle(
        SIGINT, Program::current().mainQueue, [] { turnOff(128 + SIGINT); }));
    withUnlockManager([passcode = *typed, interruptions](SFUnlockProtocol& manager) {
        constexpr bool fromKey = false;
        manager.enableUnlockWithDevice(
            pairedDevice, fromKey, passcode, [interruptions](bool enabled, const Error& error) {
                if (enabled) return endWith(EXIT_SUCCESS, "On. Unlocking the phone now unlocks this watch.");
                endWithFailureAndState(withCode(wordsOnWatch(error), error), error);
            });
    });
}

void disableCommand() { turnOff(EXIT_SUCCESS); }

void stateCommand() {
    if (Facts().get(facts::deviceClass) == "watch") return withUnlockManager(showStateOnWatch);
    if (!ZUDudiveDodoziDazazere::sharedInstance()->getActivePairedDevice())
        return endWith(EXIT_SUCCESS, "Off. No watch is paired.");
    withUnlockManager(showStateOnPhone);
}

void stashCommand() {
    withUnlockManager([](SFUnlockProtocol& manager) {
        manager.establishStashBagWithCompletionHandler([](bool made, const Error& error) {
            if (!made) return endWith(cli::failureStatus, withCode(wordsOnPhone(error), error));
            endWith(EXIT_SUCCESS, "The watch has made a stash bag.");
        });
    });
}
