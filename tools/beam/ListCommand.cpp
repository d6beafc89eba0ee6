#include "tools/beam/ListCommand.h"

#include <csignal>
#include <ctime>

#include "platform/log/Log.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Program.h"
#include "platform/queues/Signals.h"
#include "tools/beam/NearbyDevices.h"
#include "tools/cli/Terminal.h"

namespace {

void announce(const std::string& name, std::string_view news) {
    const auto seconds = static_cast<std::time_t>(Program::current().engine.wallTime().since1970);
    std::tm local{};
    localtime_r(&seconds, &local);
    Terminal::current()->print(
        formatText("%02d:%02d:%02d  %s %s", local.tm_hour, local.tm_min, local.tm_sec, name, news));
}

// Tells who comes and goes, until Ctrl-C.
class Listing {
public:
    Listing() { Terminal::current()->print(NearbyDevices::lookingText); }

private:
    using Names = std::set<std::pair<std::string, std::string>>;  // the real one and the one shown

    void devicesChanged(const SFNodeList& nodes) {
        Names present;
        for (const SFNodeRef& node : nodes) present.emplace(node->realName, deviceText(*node));
        for (const auto& device : listed_)
            if (!present.contains(device)) announce(device.second, "has gone");
        for (const auto& device : present)
            if (!listed_.contains(device)) announce(device.second, "is here");
        listed_ = std::move(present);
    }

    Names listed_;
    NearbyDevices devices_{[this](const SFNodeList& nodes) { devicesChanged(nodes); }};
    const Subscription interrupt_ = Program::current().shared<Signals>()->handle(
        SIGINT, Program::current().mainQueue, [] { Program::current().exit(EXIT_SUCCESS); });
};

}  // namespace

Result<Task> parseListCommand(Arguments arguments) {
    if (!arguments.empty()) return cli::misuse("list takes no arguments");
    return Task([] { Program::current().shared<Listing>(); });
}
