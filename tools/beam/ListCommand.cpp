#include "tools/beam/ListCommand.h"

#include "platform/queues/Program.h"
#include "tools/beam/NearbyDevices.h"
#include "tools/cli/News.h"
#include "tools/cli/Terminal.h"

namespace {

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
            if (!present.contains(device)) printNews(device.second + " has gone");
        for (const auto& device : present)
            if (!listed_.contains(device)) printNews(device.second + " is here");
        listed_ = std::move(present);
    }

    Names listed_;
    NearbyDevices devices_{[this](const SFNodeList& nodes) { devicesChanged(nodes); }};
    const Subscription interrupt_ = endWellOnInterrupt();
};

}  // namespace

Result<Task> parseListCommand(Arguments arguments) {
    TRY(cli::operands(std::move(arguments), 0));
    return Task([] { Program::current().shared<Listing>(); });
}
