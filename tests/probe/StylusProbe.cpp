#include "tests/probe/StylusProbe.h"

#include "platform/queues/Program.h"
#include "tools/cli/Terminal.h"

namespace {

void tapAtEachLine() {
    Terminal::current()->ask("", [](const std::optional<std::string>& line) {
        if (!line) return;
        Program::current().find<StylusProbe>()->observer.pairTapped();
        tapAtEachLine();
    });
}

}  // namespace

void stylusUICommand() {
    Program::current().publish<StylusProbe>(
        std::make_shared<StylusProbe>([](const std::string& call) { Terminal::current()->print(call); }));
    tapAtEachLine();
}
