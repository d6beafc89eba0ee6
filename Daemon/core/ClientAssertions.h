#pragma once

#include <map>

#include "Daemon/core/CoreRegistry.h"
#include "platform/queues/Lifetime.h"

// Whether some client holds kSFAssertionPreventProxCards, or kSFAssertionPreventVelmarCardActivation. For any queue.
bool gSDProxCardsSuppressed();
bool gSDVelmarCardActivationSuppressed();

void addSuppressionRows(CoreRegistry& registry);

// Counts the holders of each assertion. Lives on the client service's queue; owned by that service.
class ClientAssertions {
public:
    explicit ClientAssertions(const std::vector<AssertionRow>& rows) : rows_(rows) {}

    Subscription hold(std::string_view identifier);  // empty when no row has the identifier
    std::string state() const;

private:
    void runActions(std::string_view identifier, Task AssertionRow::*action) const;

    const std::vector<AssertionRow>& rows_;
    std::map<std::string_view, int> holders_;
    Lifetime lifetime_;
};
