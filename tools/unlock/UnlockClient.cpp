#include "tools/unlock/UnlockClient.h"

#include "platform/kondu/Connection.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/SFCompanionProtocols.h"

namespace {

struct CompanionLine {
    CompanionLine() {
        connection->interrupted = [] { Terminal::current()->fail("conveyd has ended before it answered"); };
    }

    const std::shared_ptr<kondu::Connection> connection =
        kondu::Connection::toService(std::string(kSFCompanionServiceName), Program::current().mainQueue);
    std::vector<std::shared_ptr<SFUnlockProtocol>> managers;
};

}  // namespace

void withUnlockManager(std::function<void(SFUnlockProtocol&)> use) {
    CompanionLine& line = *Program::current().shared<CompanionLine>();
    line.connection->remote<SFCompanionProtocol>()->createUnlockManagerWithReply(
        [&line, use = std::move(use)](const std::shared_ptr<kondu::Target>& target, const Error& error) {
            if (!target) return Terminal::current()->fail("conveyd has no unlock manager: " + error.description());
            use(*line.managers.emplace_back(kondu::makeProxy<SFUnlockProtocol>(target)));
        });
}

void endWith(int status, std::string_view line, std::string_view secondLine) {
    Terminal::current()->end(status, {line, secondLine});
}

std::string withCode(std::string_view words, const Error& error) {
    if (error.domain == kondu::errorDomain) return "conveyd did not answer: " + error.description();
    if (!words.empty()) return formatText("%s (%d)", words, error.code);
    return formatText("%s. (%d)", error.text.empty() ? "It has failed" : error.text, error.code);
}
