#pragma once

#include <map>

#include "platform/crypto/SecureBytes.h"
#include "plinthos/Compositor.h"
#include "plinthos/DisplayLayout.h"

// Asks for the passcode, once for all who wait. What is typed never enters a page.
class PasscodePrompt {
public:
    PasscodePrompt(Compositor& compositor, DisplayLayout& layout) : compositor_(compositor), layout_(layout) {}

    // `done` hears no error when the passcode was given. Cancelling withdraws the request, which answers nothing.
    Subscription request(std::function<void(Error)> done, std::string_view purpose = {});
    void cancel();
    void deviceWasUnlocked();

private:
    void handle(const screen::Action& action);
    void submit();
    void finish(const Error& error);
    void close();

    Compositor& compositor_;
    DisplayLayout& layout_;
    std::map<std::uint64_t, std::function<void(Error)>> requests_;
    std::uint64_t lastRequest_ = 0;
    SecureBytes typed_;
    int wrongTries_ = 0;
    Subscription inLayout_;
    std::optional<Layer> layer_;
    Lifetime lifetime_;
};
