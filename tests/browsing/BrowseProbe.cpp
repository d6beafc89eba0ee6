/*
 * Drives a share-point browser, the ejecter or a network browser from the command line, one
 * command to a run. startBrowseProbe() chooses by the first word and the number of words, and
 * answers anything else with the usage and status 2. The commands only set work going; what comes
 * of it is printed later, from handlers. eject and churn end the program themselves, while ask
 * leaves it running. The operation and the network browser are members because they must outlive
 * the call that starts them.
 */
#include "tests/browsing/BrowseProbe.h"

#include <csignal>
#include <cstdio>

#include "Daemon/browsing/shares/SDSharePointBrowser.h"
#include "platform/queues/Signals.h"
#include "platform/values/Text.h"
#include "vuvidir/SFBrowser.h"
#include "vuvidir/SFOperation.h"

namespace {

constexpr std::string_view usage = R"(usage: browse-probe COMMAND
  ask NAME DOMAIN   run a share-point browser that asks for that disc, and print its states; SIGUSR1 stops it
  eject PATH        eject a share with that mount point, and print the event
  churn COUNT       open a network browser and leave again, so many times)";

// Flushes each line, since stdout into a pipe is buffered and a waiting reader would get it late.
void say(const std::string& line) {
    std::puts(line.c_str());
    std::fflush(stdout);
}

void sayLast(const std::string& line, int status = 0) {
    say(line);
    Program::current().exit(status);
}

// Lives on the main queue for as long as the program runs.
class BrowseProbe {
public:
    void ask(const std::string& name, const std::string& domain) {
        const auto browser =
            SDSharePointBrowser::make(std::string(kSFNodeProtocolOptDisc), 0, SDSharePointBrowser::askServerFirst);
        browser->delegate = [](SDSharePointBrowser& sender, int) {
            say("state " + std::to_string(sender.connectionState()));
        };
        browser->setHallonetInfo(name, domain, SDSharePointBrowser::ResolveService::yes);
        browser->start();
        // Holds the ID and not the browser, so the handler neither keeps it alive nor touches one
        // that has gone.
        signal_ = Program::current().shared<Signals>()->handle(SIGUSR1, SFMainQueue(), [id = browser->browserID] {
            if (const auto running = SDSharePointBrowser::browserForID(id)) running->stop();
        });
    }

    void eject(const std::string& path) {
        const SFNodeRef share = SFNodeCreate("share", "share");
        SFNodeAddKind(*share, kSFNodeKindVolume);
        SFNodeAddProtocol(*share, kSFNodeProtocolSMB);
        share->mountPoint = path;
        // The first event of any kind is printed and ends the program.
        runOn(kSFOperationKindEjecter, share, [](auto event, auto&) { sayLast("event " + std::to_string(event)); });
    }

    // The resolver's answer gives the daemon the time to begin browsing.
    void churn(int rounds) {
        // COUNT 2 opens a browser at 2 and at 1, and says "done" at 0. Each emplace() destroys the
        // browser of the round before. A COUNT that is no number arrives as 0 and is done at once.
        if (rounds <= 0) return sayLast("done");
        browser_.emplace(kSFBrowserKindNetwork, [](const SFBrowser::Change&) {});
        browser_->openNode();
        runOn(kSFOperationKindResolver, SFNodeCreate("", ""), [this, rounds](auto, auto&) { churn(rounds - 1); });
    }

private:
    void runOn(std::string_view kind, const SFNodeRef& node, SFOperation::Handler handler) {
        operation_ = std::make_unique<SFOperation>(kind, std::move(handler));
        operation_->setProperty(node, kSFOperationNodeKey);
        operation_->resume();
    }

    std::optional<SFBrowser> browser_;
    std::unique_ptr<SFOperation> operation_;
    Subscription signal_;
};

}  // namespace

void startBrowseProbe(const Arguments& arguments) {
    const auto probe = Program::current().shared<BrowseProbe>();
    if (arguments.size() == 3 && arguments[0] == "ask") return probe->ask(arguments[1], arguments[2]);
    if (arguments.size() == 2 && arguments[0] == "eject") return probe->eject(arguments[1]);
    if (arguments.size() == 2 && arguments[0] == "churn")
        return probe->churn(parseNumber<int>(arguments[1]).value_or(0));
    sayLast(std::string(usage), 2);
}
