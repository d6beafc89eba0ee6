#include "platform/walletui/WalletPlainScreen.h"

#include "platform/passes/WalletLog.h"
#include "platform/ui/Bundle.h"
#include "platform/walletui/WalletFormats.h"

WalletPlainScreen::WalletPlainScreen(const std::string& name, const std::vector<Argument>& arguments)
    : WalletViewController("Screen") {
    setText("titleLabel", WalletLocalizedString("SCREEN_" + name));
    setText("confirmButton", WalletBundle()->text("SCREEN_" + name + "_CONFIRM").value_or(""));
    page.on("handleConfirmButton", [this, name] {
        wallet_log.notice("The user has confirmed %{public}s", name);
        page.outlet("confirmButton").setHidden(true);
        setText("infoLabel", WalletLocalizedString("SCREEN_PLAYED"));
        disablesAutomaticDismissal = false;
    });

    std::vector<WalletRow> rows;
    for (const Argument& argument : arguments)
        if (argument.value)
            rows.push_back(
                WalletRow::ofValue(WalletLocalizedString(argument.labelKey),
                                   argument.value->empty() ? WalletLocalizedString("VALUE_EMPTY") : *argument.value));
    rows_.set(std::move(rows));
}
