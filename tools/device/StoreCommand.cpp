/*
 * Prints the dynamic store: one "key = value" line for each entry when no operand is given, or
 * just the value of the one key that is named. A null value counts as a missing key and gives a
 * noSuchFile error.
 */
#include "tools/device/StoreCommand.h"

#include "platform/settings/DynamicStore.h"
#include "tools/device/TypedValues.h"

Result<void> storeCommand(const Path&, Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 0, 1));
    if (arguments.empty()) {
        std::vector<std::string> lines;
        for (const auto& [key, value] : DynamicStore().copyAll()) lines.push_back(key + " = " + showValue(value));
        cli::printList(lines, "The store is empty.");
        return {};
    }
    const Value value = DynamicStore().copy(arguments[0]);
    if (value.isNull()) return posixError(posix::noSuchFile, "the store has no key " + arguments[0]);
    cli::printValue(showValue(value));
    return {};
}
