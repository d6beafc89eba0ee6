/*
 * Ejects one mounted server by name and ends the program with the outcome. Each change in the list
 * of servers starts a search, first by the name itself and then by the host behind it. The first
 * match starts the operation, whose end ends the program; a settled list without a match is a
 * failure.
 */
#include "tools/beam/EjectCommand.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"
#include "platform/values/Archive.h"
#include "platform/values/Text.h"
#include "tools/beam/NearbyServers.h"
#include "tools/beam/Texts.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/Errors.h"

namespace {

std::string whyNotEjected(const Error& error) {
    if (error.is(SFNodeErrorDomain, posix::busy)) return "it is in use";
    if (error.is(SFNodeErrorDomain, posix::notPermitted)) return "you may not unmount it";
    if (error.is(SFNodeErrorDomain, posix::timedOut)) return "it does not answer";
    return formatText("error %d", error.code);
}

// Waits for the mounted server of that name, which it may have only once its announcement is resolved, and ejects it.
class Ejection {
public:
    explicit Ejection(std::string name)
        : name_(std::move(name)), servers_(kSFBrowserKindNetwork, nullptr, [this] { serversChanged(); }) {}

private:
    void serversChanged() {
        // Once an ejection has begun, further changes are ignored. Otherwise the server's own
        // disappearance could start a new search and be reported as "not mounted".
        if (operation_) return;
        for (const SFNodeRef& node : servers_.children)
            if (SFNodeIsMounted(*node) && isMeant(*node)) return eject(node);
        if (const SFNodeRef node = mountedUnderAnotherName()) return eject(node);
        // This comes last, so a match is ejected without waiting for the list to settle, and a
        // miss before then only means waiting for the next change.
        if (servers_.hasSettled()) end(name_ + " is not mounted.", cli::failureStatus);
    }

    bool isMeant(const SFNode& node) const {
        return equalIgnoringCase(node.displayName, name_) || equalIgnoringCase(hostOfURL(node.url), name_);
    }

    // A host may announce several names, and its volumes go by only one of them.
    SFNodeRef mountedUnderAnotherName() const {
        const SFNodeList& nodes = servers_.children;
        const auto named = std::ranges::find_if(nodes, [this](const SFNodeRef& node) { return isMeant(*node); });
        // If Den is announced but not mounted, its address gives the host, and a mounted node with
        // the same host is taken instead. An unknown or unresolved name gives no host, and must
        // not match a mounted node whose URL has none either.
        const std::string host =
            named == nodes.end() ? "" : hostOfURL(servers_.addresses.addressOf(**named).value_or(""));
        for (const SFNodeRef& node : nodes)
            if (SFNodeIsMounted(*node) && !host.empty() && hostOfURL(node->url) == host) return node;
        return nullptr;
    }

    void eject(const SFNodeRef& node) {
        // The callback is static and holds its own copy of the name, so it needs nothing of this
        // object.
        operation_.emplace(kSFOperationKindEjecter, std::bind_front(&Ejection::ended, node->displayName));
        operation_->setProperty(node, kSFOperationNodeKey);
        operation_->setProperty(schemeOfURL(node->url), kSFOperationProtocolKey);
        operation_->resume();
    }

    static void ended(const std::string& server, SFOperationEvent event, const Dictionary& results) {
        if (event == kSFOperationEventFinished) {
            const auto volumes = results.get(kSFOperationVolumesEjectedKey, std::uint64_t{0});
            return end(formatText("Ejected %s (%s).", server, countText(volumes, "volume")), EXIT_SUCCESS);
        }
        const Error error = unarchive<Error>(results.at(kSFOperationErrorKey)).value_or(Error{});
        end(formatText("Could not eject %s: %s.", server, whyNotEjected(error)), cli::failureStatus);
    }

    static void end(std::string_view text, int status) { Terminal::current()->end(status, text); }

    const std::string name_;
    NearbyServers servers_;
    std::optional<SFOperation> operation_;
};

}  // namespace

Result<Task> parseEjectCommand(Arguments arguments) {
    const Arguments names = TRY(cli::operands(std::move(arguments)));
    // Several words count as several names, so a name with spaces has to be quoted in the shell.
    if (names.size() != 1) return cli::misuse("eject takes the name of one server");
    return Task([name = names.front()] { Program::current().publish<Ejection>(std::make_shared<Ejection>(name)); });
}
