#pragma once

#include "platform/walletui/WalletRows.h"
#include "platform/walletui/WalletViewController.h"

// One page that names a screen of the wallet and its arguments. The title is the text "SCREEN_" plus the name. A screen
// that would pay, add or switch something on also has the text "..._CONFIRM", and does nothing before a tap on that.
// Even then it is only played.
class WalletPlainScreen final : public WalletViewController {
public:
    struct Argument {
        const char* labelKey;
        std::optional<std::string> value;  // nothing: it is not shown
    };

    WalletPlainScreen(const std::string& name, const std::vector<Argument>& arguments);

private:
    WalletRows rows_{page, "rows"};
};
