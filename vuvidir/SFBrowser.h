#pragma once

#include "vuvidir/LegacyChannel.h"
#include "vuvidir/Queues.h"
#include "vuvidir/SFNode.h"

// Browses for people or servers through conveyd: open the root, and the handler hears of its children whenever they
// change. Lives on its queue. Browsing ends when this object is destroyed, which the handler may do.
// A node that is nullptr means the root.
class SFBrowser {
public:
    struct Change {
        SFNodeRef parent;
        std::string protocol;
        int error = 0;        // kSFStatusNoConnection: the daemon was lost, and nothing more will come
        SFNodeList children;  // of a beaming browser only for a client with kSFEntitlementFlicketBrowse
        SFNodeList sidebar;   // of a network browser's root
    };
    using Handler = std::function<void(const Change&)>;

    SFBrowser(std::string_view kind, Handler handler, std::shared_ptr<Queue> queue = SFMainQueue());

    // A beaming browser takes the protocol as the identifier of its session.
    void openNode(const SFNodeRef& node = {}, std::string_view protocol = {}, std::uint64_t flags = 0);
    void closeNode(const SFNodeRef& node = {});
    void addNode(const SFNode& node);
    void removeNode(const SFNode& node);
    void setMode(SFBrowserMode mode);

    const SFNodeRef rootNode;

private:
    void send(std::string_view function, Dictionary arguments);
    void received(const Dictionary& message);
    void report(const Change& change);

    const Handler handler_;
    LegacyChannel channel_;
};
