#pragma once

#include <gmock/gmock.h>

#include "platform/passes/PaymentFacts.h"
#include "platform/passes/WalletConstants.h"
#include "platform/passes/WalletStore.h"
#include "platform/plinthos/AppEvent.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "tests/screen/TestScreen.h"

// A phone with the home process, Ticketra and Tallynote.
struct WalletWorld {
    explicit WalletWorld(std::uint64_t seed = 0);

    // These answer the pass's identifier.
    std::string addTicket(const std::string& json);
    std::string addCard(const std::string& name, WalletPass::Kind kind, const std::string& balance = "0");

    // These let a card finish rising.
    void open(const std::string& url);
    void bringToFront();
    void tap(std::string_view textOrOutlet);

    // The report's lines, with commas between; time passes until it is there.
    std::string send(const ApplicationEvent& event);
    // The app's top page: "Screen: title | text | detail | ...", without the buttons.
    std::string top();

    std::optional<std::string> report;
    TestWorld world;
    TestDevice& phone = world.addDevice();
    TestScreen screen{phone};
    TestProgram &ticketra, &tallynote;
};
