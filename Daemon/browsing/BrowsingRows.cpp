/*
 * Enters browsing in the daemon's registry: one feature for the state dump, and factories that
 * make a new browser worker, resolver or ejecter at each call.
 */
#include "Daemon/browsing/BrowsingRows.h"

#include "Daemon/browsing/SDNetworkBrowser.h"
#include "Daemon/browsing/SDNetworkEjecter.h"
#include "Daemon/browsing/SDNetworkResolver.h"
#include "Daemon/browsing/SDServerBrowser.h"

namespace {

struct Browsing final : Component {
    std::string state(StateLevel) override { return SDServerBrowser::sharedBrowser()->description(); }
};

}  // namespace

void addBrowsingRows(CoreRegistry& registry) {
    registry.features.push_back({
        .name = "browsing",
        .order = startOrder::browsing,
        .make = [] { return std::make_shared<Browsing>(); },
    });
    // Assigned, not appended, so whoever wants to wrap this factory must do so after this function
    // has run, as SeededBrowsing::addRows does.
    registry.browser = [](const std::string& kind, SFNodeRef rootNode) {
        return std::make_shared<SDNetworkBrowser>(kind, std::move(rootNode));
    };
    registry.workers.resolver = [](SFNodeRef node) { return std::make_shared<SDNetworkResolver>(std::move(node)); };
    registry.workers.ejecter = [](SFNodeRef node) { return std::make_shared<SDNetworkEjecter>(std::move(node)); };
}
