#include "Daemon/core/ClientAssertions.h"

#include <algorithm>
#include <atomic>

#include "platform/queues/Program.h"
#include "vuvidir/Logs.h"
#include "vuvidir/Names.h"

namespace {

struct Suppression {
    std::atomic<bool> proxCards = false, cardActivation = false;
};

AssertionRow flagRow(std::string_view identifier, std::atomic<bool> Suppression::*flag) {
    const auto flags = Program::current().shared<Suppression>();
    return {identifier, [flags, flag] { *flags.*flag = true; }, [flags, flag] { *flags.*flag = false; }};
}

}  // namespace

bool gSDProxCardsSuppressed() { return Program::current().shared<Suppression>()->proxCards; }

bool gSDVelmarCardActivationSuppressed() { return Program::current().shared<Suppression>()->cardActivation; }

void addSuppressionRows(CoreRegistry& registry) {
    registry.assertions.push_back(flagRow(kSFAssertionPreventProxCards, &Suppression::proxCards));
    registry.assertions.push_back(flagRow(kSFAssertionPreventVelmarCardActivation, &Suppression::cardActivation));
}

Subscription ClientAssertions::hold(std::string_view identifier) {
    const auto row = std::ranges::find(rows_, identifier, &AssertionRow::identifier);
    if (row == rows_.end()) return {};

    const std::string_view name = row->identifier;
    if (++holders_[name] == 1) runActions(name, &AssertionRow::onFirst);
    return Subscription(lifetime_.guard([this, name] {
        if (--holders_[name] == 0) runActions(name, &AssertionRow::onLast);
    }));
}

void ClientAssertions::runActions(std::string_view identifier, Task AssertionRow::*action) const {
    for (const AssertionRow& row : rows_)
        if (row.identifier == identifier && row.*action) (row.*action)();
}

std::string ClientAssertions::state() const {
    std::string text;
    for (const auto& [identifier, count] : holders_) text += formatText("Assertion %@: %d\n", identifier, count);
    return text + formatText("Prox cards suppressed: %s\nCard activation suppressed: %s\n",
                             gSDProxCardsSuppressed() ? "yes" : "no",
                             gSDVelmarCardActivationSuppressed() ? "yes" : "no");
}
