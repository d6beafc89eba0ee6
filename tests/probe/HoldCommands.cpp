#include "tests/probe/HoldCommands.h"

#include <cstdio>

#include "platform/keystore/Vaultine.h"
#include "platform/power/PowerSourcePublisher.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"

namespace {

void stayUnless(const Error& error, const char* line) {
    std::puts(error ? error.description().c_str() : line);
    std::fflush(stdout);
    if (error) Program::current().exit(1);
}

double numberAt(const Arguments& arguments, std::size_t index, double fallback) {
    return index < arguments.size() ? parseNumber<double>(arguments[index]).value_or(fallback) : fallback;
}

}  // namespace

void holdUnlockedCommand(const Arguments& arguments) {
    Result<Subscription> assertion = VTNDeviceLockAssertion(
        {{kVTNAssertionKey, kVTNAssertionHoldUnlocked}, {kVTNAssertionTimeout, numberAt(arguments, 0, 600)}});
    if (assertion) Program::current().publish<Subscription>(std::make_shared<Subscription>(std::move(*assertion)));
    stayUnless(assertion.error(), "holding");
}

void powerSourceCommand(const Arguments& arguments) {
    Program& program = Program::current();
    const auto publisher = std::make_shared<PowerSourcePublisher>(program.mainQueue);
    program.publish<PowerSourcePublisher>(publisher);
    const int status = publisher->publish({.type = std::string(kSFPowerSourceTypeAccessory),
                                           .name = arguments.at(0),
                                           .present = true,
                                           .chargeLevel = numberAt(arguments, 1, 100) / 100});
    stayUnless(status ? statusError(status) : Error(), "published");
}
