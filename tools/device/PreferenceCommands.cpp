#include "tools/device/PreferenceCommands.h"

#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"
#include "platform/settings/ManagedFacts.h"
#include "tools/device/TypedValues.h"

namespace {

// The preferences that the options name.
class Chosen {
public:
    explicit Chosen(Arguments& arguments)
        : defaults(takeOption(arguments, "--domain").value_or(std::string(sharingPreferencesDomain))),
          managed_(takeFlag(arguments, "--managed")) {}

    Result<Dictionary> read() const {
        Dictionary values = managed_ ? Dictionary() : TRY(defaults.stored.load());
        values.merge(TRY(defaults.managed.load()));
        return values;
    }

    Result<void> write(std::string_view key, Value value) const {
        TRY((managed_ ? defaults.managed : defaults.stored).set(key, std::move(value)));
        if (!Program::current().find<kondu::LauncherLine>()) return {};
        NotifyName(std::string(prefsChangedName)).post();
        if (managed_) NotifyName(profileListChangedName).post();
        return {};
    }

    const Defaults defaults;

private:
    const bool managed_;
};

}  // namespace

Result<void> prefsGetCommand(const Path&, Arguments arguments) {
    const Chosen chosen(arguments);
    arguments = TRY(cli::operands(arguments, 0, 1));
    const Dictionary values = TRY(chosen.read());
    if (arguments.empty()) {
        std::vector<std::string> lines;
        for (const auto& [key, value] : values)
            lines.push_back(formatText("%s = %s (%s%s)", key, showValue(value), typeOf(value),
                                       chosen.defaults.isManaged(key) ? ", managed" : ""));
        cli::printList(lines, "No preference is set.");
        return {};
    }
    if (!values.contains(arguments[0])) return posixError(posix::noSuchFile, arguments[0] + " is not set");
    cli::printValue(showValue(values.at(arguments[0])));
    return {};
}

Result<void> prefsSetCommand(const Path&, Arguments arguments) {
    const Chosen chosen(arguments);
    const std::optional<std::string> type = takeOption(arguments, "--type");
    const auto [key, value] = TRY(cli::nameAndValue(std::move(arguments)));
    return chosen.write(key, type ? TRY(parseValue(*type, value)) : guessValue(value));
}

Result<void> prefsRemoveCommand(const Path&, Arguments arguments) {
    const Chosen chosen(arguments);
    arguments = TRY(cli::operands(arguments, 1));
    return chosen.write(arguments[0], {});
}
