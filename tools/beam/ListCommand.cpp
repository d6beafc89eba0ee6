/*
 * Prints the devices nearby, once or as a running account of who comes and goes. Each list from
 * the browser reaches devicesChanged, which replaces the stored set; then either the differences
 * are printed as news, or OneLook reads the set through shownNames.
 */
#include "tools/beam/ListCommand.h"

#include "platform/queues/Program.h"
#include "tools/beam/NearbyDevices.h"
#include "tools/cli/News.h"
#include "tools/cli/Terminal.h"

namespace {

// Tells who comes and goes until Ctrl-C, or once who is there.
class Listing {
public:
    explicit Listing(bool once) {
        if (once)
            look_.emplace([this] { return shownNames(); }, "No devices found.");
        else
            Terminal::current()->print(NearbyDevices::lookingText);
    }

private:
    using Names = std::set<std::pair<std::string, std::string>>;  // the real one and the one shown

    // The real name in each pair keeps two devices with the same shown text apart. A device whose
    // shown text changes is told as gone and then as here.
    void devicesChanged(const SFNodeList& nodes) {
        Names present;
        for (const SFNodeRef& node : nodes) present.emplace(node->realName, deviceText(*node));
        // From here `present` holds the former set and `listed_` the new one.
        std::swap(listed_, present);
        if (look_) return;
        for (const auto& device : present)
            if (!listed_.contains(device)) printNews(device.second + " has gone");
        for (const auto& device : listed_)
            if (!present.contains(device)) printNews(device.second + " is here");
    }

    OneLook::Lines shownNames() const {
        OneLook::Lines names;
        for (const auto& device : listed_) names.push_back(device.second);
        return names;
    }

    Names listed_;
    std::optional<OneLook> look_;
    // Declared after the set and the look that its callback uses, so it is built after them and
    // destroyed before them.
    NearbyDevices devices_{[this](const SFNodeList& nodes) { devicesChanged(nodes); }};
    const Subscription interrupt_ = endWellOnInterrupt();
};

}  // namespace

Result<Task> parseListCommand(Arguments arguments) {
    const bool once = takeFlag(arguments, "--once");
    TRY(cli::operands(std::move(arguments), 0));
    return Task([once] { Program::current().publish<Listing>(std::make_shared<Listing>(once)); });
}
