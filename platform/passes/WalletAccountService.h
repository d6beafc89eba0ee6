#pragma once

#include "platform/queues/Device.h"
#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

// A distributed notification: the tag of a physical card was read. Its object is the activation code.
inline constexpr std::string_view walletTagNotification = "com.velmar.kalsted.wallet.tag";

enum class WalletFeature : std::uint64_t { card = 2 };

struct WalletPhysicalCard {
    enum class State : std::uint64_t { unknown, issued, activated, locked, replaced, removed };

    std::string identifier, nameOnCard;
    State state = State::unknown;

    static void fields(auto& card, auto field) {
        field("identifier", card.identifier);
        field("nameOnCard", card.nameOnCard);
        field("state", card.state);
    }
};

struct WalletAccount {
    enum class State : std::uint64_t { unknown, valid, restricted, closed };

    WalletFeature feature{};
    State state = State::unknown;
    std::vector<WalletPhysicalCard> physicalCards;

    struct CreditDetails {
        std::span<const WalletPhysicalCard> physicalCards;  // the account's
    };
    std::optional<CreditDetails> creditDetails() const;  // only the card account has them
};

enum class WalletActivationResult : std::int64_t {
    success,
    unknownError,
    noPhysicalCard,
    servicesUnavailable,
    noInternetConnection,
    notYetShipped,
    alreadyActivated,
    incorrectActivationCode,
};

// For logs. A state without a name is "?".
const char* WalletPhysicalCardStateToString(WalletPhysicalCard::State state);
const char* WalletAccountStateToString(WalletAccount::State state);

// The user's payment accounts, which lie in the fact `payment-accounts`. For any queue; completions come later, on a
// queue of the service's own.
class WalletAccountService {
public:
    static std::shared_ptr<WalletAccountService> sharedInstance();
    WalletAccountService();

    void accountsWithCompletion(std::function<void(std::vector<WalletAccount>)> completion);
    // Without one, an account of unknown state comes beside the error.
    void defaultAccountForFeature(WalletFeature feature, std::function<void(WalletAccount, Error)> completion);
    // The first card that is issued and not yet activated, else the first card.
    void inactivePhysicalCardForFeatureIdentifier(WalletFeature feature,
                                                  std::function<void(std::optional<WalletPhysicalCard>)> completion);
    void activatePhysicalCard(WalletPhysicalCard card, std::string activationCode, WalletFeature feature,
                              std::function<void(WalletActivationResult)> completion);

private:
    const std::shared_ptr<Queue> queue_;
};

// These play the issuer. Both give the device a card account, unless it has one; the second also a further card that
// waits for that code.
Result<void> openCardAccount(Device& device);
Result<void> issuePhysicalCard(Device& device, std::string nameOnCard, std::string_view activationCode);
