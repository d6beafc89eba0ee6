#pragma once

#include <gtest/gtest.h>

#include <list>

#include "Daemon/browsing/BrowsingRows.h"
#include "Daemon/core/TestConveyd.h"
#include "Daemon/flicket/peers/TestPeers.h"
#include "platform/values/Text.h"
#include "vuvidir/SFBrowser.h"

using Texts = std::vector<std::string>;

// "Attic*,x.y": the display names, with a star where one is connected.
inline std::string listText(const SFNodeList& nodes) {
    Texts names;
    for (const SFNodeRef& node : nodes)
        names.push_back(node->displayName + (node->hasKind(kSFNodeKindConnected) ? "*" : ""));
    return join(names, ",");
}

// A client's browser, and the changes that it has heard of.
struct OpenBrowser {
    SFNodeRef child(std::string_view displayName) const {
        for (const SFNodeRef& node : changes.back().children)
            if (node->displayName == displayName) return node;
        throw std::runtime_error("no child " + std::string(displayName) + " among " + list());
    }
    std::string list() const { return changes.empty() ? "no list" : listText(changes.back().children); }

    SFBrowser* browser = nullptr;
    std::vector<SFBrowser::Change> changes;
};

struct OpenBrowsers {
    std::list<OpenBrowser> openBrowsers;  // outlives the programs that write to it
};

// For tests: conveyd with browsing on the phone of TestPeers, and an app.
class TestBrowsing : public testing::Test, protected OpenBrowsers, protected TestPeers {
protected:
    // Each of these lets a second pass.
    OpenBrowser& open(std::string_view kind, const SFNodeRef& node = {}) {
        OpenBrowser& made = openBrowsers.emplace_back();
        app.run([&] {
            const auto changed = [&made](const SFBrowser::Change& change) { made.changes.push_back(change); };
            made.browser = app.keep(std::make_unique<SFBrowser>(kind, changed)).get();
            made.browser->openNode(node);
        });
        world.advance(1s);
        return made;
    }
    void mount(const Path& path, std::string remountURL) {
        mounts->mount({path, std::move(remountURL)});
        world.advance(1s);
    }
    // NetBIOS is seen only where the phone itself publishes it.
    void publishHere(const ServiceInstance& service, const TxtRecord& txt = {}) {
        own_[service.name + service.type] =
            phone.run([&] { return *phoneDiscovery->publish(service, 137, txt, allInterfaces, [](auto&) {}); });
        world.advance(1s);
    }
    void withdrawHere(const std::string& name, const std::string& type) {
        own_.erase(name + type);
        world.advance(1s);
    }

    TestProgram& daemon = installConveyd(phone, {addBrowsingRows});
    TestProgram& app = entitledClient(phone);

private:
    std::map<std::string, std::unique_ptr<Publication>> own_;
};
