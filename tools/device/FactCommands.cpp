#include "tools/device/FactCommands.h"

#include <algorithm>
#include <cmath>

#include "platform/accounts/AccountStore.h"
#include "platform/contacts/PhoneNumbers.h"
#include "platform/crypto/Digest.h"
#include "platform/ether/TypedAddress.h"
#include "platform/keychain/Replica.h"
#include "platform/log/Log.h"
#include "platform/queues/Device.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/values/Text.h"
#include "tools/device/FactTopics.h"
#include "tools/device/TypedValues.h"

namespace {

struct LockState {
    std::string_view name;
    std::int64_t number;
};
constexpr LockState lockStates[] = {{"unlocked", facts::bagUnlocked},
                                    {"locked", facts::bagLocked},
                                    {"locking", facts::bagLocking},
                                    {"disabled", facts::bagDisabled}};
constexpr std::string_view lockedSinceBoot = "locked-since-boot";
constexpr std::size_t alternateLength = 16;

// Another text would count as one of these, and nobody could tell which.
Result<void> checkWord(const FactInfo* fact, const std::string& text) {
    if (const auto words = split(fact->words, ' '); !fact->words.empty() && !std::ranges::count(words, text))
        return posixError(posix::invalidArgument, formatText("%s is one of: %s", fact->name, join(words, ", ")));
    return {};
}

Result<const FactInfo*> onlyFact(const Arguments& arguments) {
    return factNamed(TRY(cli::operands(arguments, 1)).front());
}

// Its devices find each other's hotspots by the second identifier, so all draw the same one from the name. What an
// account server has given goes with its account.
Result<void> setAccount(const std::string& name) {
    const Facts facts;
    const bool isSame = name == facts.get(facts::accountName);
    const std::string identifier = isSame ? facts.get(facts::accountIdentifier) : "";
    std::string alternate = isSame ? facts.get(facts::accountAltQSID) : "";
    if (alternate.empty() && !name.empty()) alternate = toHex(sha256(name)).substr(0, alternateLength);
    if (!isSame && facts.get(facts::accountSignInDate) != 0) TRY(AccountStore().setPrimaryAccount({}));
    TRY(facts.change(
        {{&facts::accountName, name}, {&facts::accountIdentifier, identifier}, {&facts::accountAltQSID, alternate}}));
    keychain::followAccount();
    return {};
}

std::string lockStateName() {
    const std::int64_t number = Facts().get(facts::lockState);
    if (number == facts::bagLocked && !Facts().wasUnlockedSinceBoot()) return std::string(lockedSinceBoot);
    const auto state = std::ranges::find(lockStates, number, &LockState::number);
    return state == std::end(lockStates) ? std::to_string(number) : std::string(state->name);
}

}  // namespace

Result<void> factsCommand(const Path&, Arguments arguments) {
    TRY(cli::operands(arguments, 0));
    for (const FactTopic& topic : allFactTopics()) {
        if (&topic != allFactTopics().data()) cli::printLine("");
        cli::printLine(formatText("%s:", topic.title));
        for (const FactInfo* fact : topic.facts)
            cli::printLine(formatText("  %-26s %-16s # %s%s%s", fact->name, showValue(Facts().value(*fact)),
                                      fact->meaning, fact->words.empty() ? "" : ": ",
                                      join(split(fact->words, ' '), ", ")));
    }
    return {};
}

Result<void> getCommand(const Path&, Arguments arguments) {
    const FactInfo* fact = TRY(onlyFact(arguments));
    cli::printValue(showValue(Facts().value(*fact)));
    return {};
}

Result<void> setCommand(const Path&, Arguments arguments) {
    auto [name, value] = TRY(cli::nameAndValue(std::move(arguments)));
    const FactInfo* fact = TRY(factNamed(name));
    // Programs do not run in the folder in which this was typed.
    if ((fact == &facts::downloadsFolder || fact == &facts::picture) && !value.empty()) {
        std::error_code problem;
        const Path file = std::filesystem::absolute(value, problem);
        if (problem) return errnoError(problem.value(), value);
        value = file.lexically_normal();
        // Later nobody makes it: its volume may be away.
        if (fact == &facts::downloadsFolder) TRY(makeFolders(value));
    }
    if (fact == &facts::country && !value.empty() && value.size() != 2)
        return posixError(posix::invalidArgument, "a country is two letters, such as DE");
    // Devices are of one account only if all spell it alike, as the account server does.
    if ((fact == &facts::accountName || fact == &facts::phoneNumber) && !value.empty())
        value = TRY(ether::accountAddress(value, activeCountryCode()));
    TRY(checkWord(fact, value));
    Value parsed = TRY(parseValue(typeOf(fact->fallback()), value));
    if (fact == &facts::accountEmails || fact == &facts::accountPhones) {
        std::vector<std::string> addresses = textsIn(parsed);
        for (std::string& address : addresses) address = TRY(ether::accountAddress(address, activeCountryCode()));
        parsed = toArray(addresses);
    }
    // The same number once more counts too: the phone that had it may be off by now.
    if (fact == &facts::phoneNumber)
        return Facts().change(
            {{fact, parsed},
             {&facts::phoneNumberDate, std::llround(Device::current().engine.wallTime().since1970 * 1000)}});
    if (fact == &facts::accountName) return setAccount(value);
    return Facts().set(*fact, std::move(parsed));
}

Result<void> unsetCommand(const Path&, Arguments arguments) {
    const FactInfo* fact = TRY(onlyFact(arguments));
    if (fact == &facts::accountName) return setAccount("");
    return Facts().set(*fact, {});
}

Result<void> lockStateCommand(const Path&, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 0, 1));
    if (arguments.empty()) {
        cli::printLine(lockStateName());
        return {};
    }
    if (arguments[0] == lockedSinceBoot) {
        TRY(Facts().set(facts::lockState, facts::bagLocked));
        return Facts().set(facts::unlockedSinceBoot, {});
    }
    const auto state = std::ranges::find(lockStates, arguments[0], &LockState::name);
    if (state == std::end(lockStates)) return cli::misuse();
    return Facts().set(facts::lockState, state->number);
}
