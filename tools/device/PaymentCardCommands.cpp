#include "tools/device/PaymentCardCommands.h"

#include "platform/notices/DistributedCenter.h"
#include "platform/passes/WalletAccountService.h"
#include "platform/values/Text.h"
#include "tools/cli/SecretInput.h"

namespace {

constexpr Duration tagDeliveryLimit = 10s;

Result<std::string> readActivationCode() {
    const SecureBytes line = TRY(readSecretLine("Activation code: "));
    if (line.empty() || !isUtf8(asText(line))) return cli::refusal("That is no activation code.");
    return std::string(asText(line));
}

}  // namespace

Result<void> paymentCardIssueCommand(const Path&, Arguments arguments) {
    const Arguments names = TRY(cli::operands(std::move(arguments)));
    if (names.size() != 1 || !isUtf8(names[0])) return cli::misuse();
    return issuePhysicalCard(Device::current(), names[0], TRY(readActivationCode()));
}

Result<void> paymentCardTapCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    const auto center = DistributedCenter::current();
    if (const Error error =
            center->post(walletTagNotification, TRY(readActivationCode()), {}, DistributedCenter::Delivery::immediate))
        return error;
    return center->flush(tagDeliveryLimit);
}
