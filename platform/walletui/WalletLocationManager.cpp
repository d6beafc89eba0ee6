/*
 * Keeps the location permission as one word among the facts, and asks the user for it with an
 * alert. A request compares the stored status with the wanted one and puts up the question if need
 * be; the answer handler writes the new word, which the next status read finds. The in-use
 * assertion is apart from this and writes a log line on taking and on release.
 */
#include "platform/walletui/WalletLocationManager.h"

#include <algorithm>

#include "platform/passes/PaymentFacts.h"
#include "platform/passes/WalletLog.h"
#include "platform/walletui/WalletFormats.h"

namespace {
// The order must match Status, since the code casts between index and enum value.
constexpr std::string_view authorizationWords[] = {"not-determined", "when-in-use", "always", "denied"};  // by Status
}

Subscription GeonixTakeInUseAssertion(std::string bundleIdentifier, std::string reason) {
    wallet_log.notice("An in-use assertion is taken for %{public}s: %{public}s", bundleIdentifier, reason);
    return Subscription(
        [bundleIdentifier] { wallet_log.notice("An in-use assertion is released for %{public}s", bundleIdentifier); });
}

WalletLocationManager::Status WalletLocationManager::authorizationStatus() {
    const auto found = std::ranges::find(authorizationWords, Facts().get(facts::locationAuthorization));
    // An unknown word counts as denied, so request() does not ask.
    return found == std::end(authorizationWords) ? Status::denied : static_cast<Status>(found - authorizationWords);
}

void WalletLocationManager::request(Status wanted) {
    // Relies on the order of Status: from when-in-use (1) a request for always (2) goes on to ask,
    // while denied (3) stops both.
    if (authorizationStatus() >= wanted) return;
    const std::string key = wanted == Status::always ? "LOCATION_ALWAYS" : "LOCATION_WHEN_IN_USE";
    const UserAlert alert{WalletLocalizedString(key + "_TITLE"), WalletLocalizedString(key + "_INFO"),
                          WalletLocalizedString(key + "_ALLOW"), WalletLocalizedString("LOCATION_REFUSE"),
                          effectiveBundle_};
    alerts_.withdraw(effectiveBundle_);
    const Result<void> shown = alerts_.show(alert, [wanted](UserAlert::Answer answer) {
        const bool allowed = answer == UserAlert::Answer::defaultButton;
        // Who refuses "always" keeps what they had allowed before.
        if (answer == UserAlert::Answer::dismissed || (!allowed && authorizationStatus() != Status::notDetermined))
            return;
        const std::string_view word = authorizationWords[static_cast<int>(allowed ? wanted : Status::denied)];
        if (const Error error = Facts().set(facts::locationAuthorization, word).error())
            wallet_log.error("The answer about the location is lost: %{public}@", error);
    });
    if (!shown) wallet_log.error("Cannot ask about the location: %{public}@", shown.error());
}
