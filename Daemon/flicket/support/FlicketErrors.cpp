/*
 * Builds the errors of the operation domain and the sentences in them. A code is mapped to a text
 * key, the key is looked up in the table, and the argument fills the place in the sentence.
 * Failures without a code of their own share the transfer-failed code and differ in their text and
 * their underlying POSIX error.
 */
#include "Daemon/flicket/support/FlicketErrors.h"

#include "Daemon/status/SDStatusMonitor.h"

namespace {

constexpr std::string_view placeOfArgument = "%@";

// Errors and alerts share this table. A key without an entry is shown to the user as it stands.
constexpr std::pair<std::string_view, std::string_view> localizable[] = {
    {"Authentication Failed", "The identity of “%@” could not be verified."},
    {"Changed Meanwhile", "%@ changed while it was sent."},
    {"File Not Readable", "“%@” could not be read."},
    {"Invalid File", "The item cannot be sent."},
    {"No Files", "There is nothing to send."},
    {"Not Allowed", "Beaming is not allowed on this device."},
    {"Not As Announced", "What came is not what was announced: %@."},
    {"Not Enough Space", "There is too little free space on the receiving device."},
    {"Not Saved", "This could not be saved: %@."},
    {"Receiver Has Left", "The device is not there any more."},
    {"System Sleep", "The transfer ended because the device went to sleep."},
    {"Too Many Items", "These are too many items, or too long names, for one transfer."},
    {"Transfer Failed 1", "The transfer failed."},
    {"WLAN Disabled", "The transfer ended because WLAN was turned off."},
    {"WiFi Disabled", "The transfer ended because Wi-Fi was turned off."},

    {"CANCEL_BUTTON_TITLE", "Cancel"},
    {"NO_VELMAR_ID_ACCOUNT_ALERT_TEXT", "Sign in with your Velmar ID to use Flicket with your contacts."},
    {"OK_BUTTON_TITLE", "OK"},
    {"OPEN_SETTINGS_BUTTON_TITLE", "Settings"},
    {"RECEIVER_WIRELESS_AUTORIA_HELP_TEXT", "Flicket cannot be used during a wireless Autoria session."},
};

std::string_view keyForCode(std::int64_t code) {
    switch (code) {
        case kSFOperationErrorNotEnoughSpace: return "Not Enough Space";
        case kSFOperationErrorAuthenticationFailed: return "Authentication Failed";
        case kSFOperationErrorNoFiles: return "No Files";
        case kSFOperationErrorInvalidFile: return "Invalid File";
        case kSFOperationErrorFileNotReadable: return "File Not Readable";
        case kSFOperationErrorWirelessDisabled:
            // Same code, two wordings: the device decides whether the user reads WLAN or Wi-Fi.
            return SDStatusMonitor::sharedMonitor()->deviceSupportsWAPI() ? "WLAN Disabled" : "WiFi Disabled";
        case kSFOperationErrorSystemSleep: return "System Sleep";
        // Codes without a case, transfer-failed among them, get the general sentence, with which
        // saysWhyItFailed compares.
        default: return "Transfer Failed 1";
    }
}

// A failed transfer with a reason of its own.
Error failureBecause(std::string_view textKey, std::string_view argument, posix::Code cause) {
    return Error{std::string(kErrorDomainSFOperation), kSFOperationErrorTransferFailed,
                 localizedFlicketStringForKey(textKey, argument)}
        .withUnderlying(posixError(cause));
}

}  // namespace

Error sharingOperationError(std::int64_t code, std::string_view argument) {
    return {std::string(kErrorDomainSFOperation), code, localizedFlicketStringForKey(keyForCode(code), argument)};
}

Error sharingOperationError(std::int64_t code, const Error& cause) {
    // The cause's text shows only where the sentence has a place for it: file-not-readable puts it
    // between the quotes, while transfer-failed drops it and keeps it in the underlying error
    // alone.
    return sharingOperationError(code, cause.text).withUnderlying(cause);
}

Error asSharingOperationError(const Error& error) {
    // Returning early keeps an error that passes through here twice from being wrapped twice.
    if (error.domain == kErrorDomainSFOperation) return error;
    return sharingOperationError(kSFOperationErrorTransferFailed, error);
}

Error tooManyItemsError() { return failureBecause("Too Many Items", {}, posix::fileTooLarge); }

Error receiverHasLeftError() { return failureBecause("Receiver Has Left", {}, posix::hostDown); }

Error changedMeanwhileError(std::string_view file) { return failureBecause("Changed Meanwhile", file, posix::busy); }

Error notAsAnnouncedError(std::string_view difference) {
    return failureBecause("Not As Announced", difference, posix::badMessage);
}

Error notSavedError(std::string_view file, posix::Code reason) {
    // File and reason are joined into one argument, as in "a.txt (reason)", because the sentence
    // has a single place.
    return failureBecause("Not Saved", std::string(file) + " (" + posixError(reason).text + ")", reason);
}

Error beamingNotAllowedError() { return failureBecause("Not Allowed", {}, posix::notPermitted); }

bool saysWhyItFailed(const Error& error) {
    // The specific failures share this code, so the text decides: receiverHasLeftError has its own
    // sentence and gives true, a wrapped POSIX error carries the general one and gives false.
    return error.is(kErrorDomainSFOperation, kSFOperationErrorTransferFailed) &&
           error.text != sharingOperationError(error.code).text;
}

bool isNotEnoughSpace(const Error& error) { return error.is(kErrorDomainSFOperation, kSFOperationErrorNotEnoughSpace); }

std::string localizedFlicketStringForKey(std::string_view key, std::string_view argument) {
    std::string text(key);
    for (const auto& [name, localized] : localizable)
        if (name == key) text = localized;
    // Replaced once and not searched again, so an argument of "%@ %n" comes out unchanged. With no
    // argument the place simply vanishes.
    if (const std::size_t place = text.find(placeOfArgument); place != text.npos)
        text.replace(place, placeOfArgument.size(), argument);
    return text;
}
