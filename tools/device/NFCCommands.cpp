#include "tools/device/NFCCommands.h"

#include <csignal>

#include "platform/log/Log.h"
#include "platform/nfc/TagReader.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/queues/Signals.h"
#include "platform/values/Text.h"
#include "tools/cli/News.h"
#include "vuvidir/Errors.h"
#include "vuvidir/SFNFCTagReaderUIController.h"

namespace {

// An app that reads tags for as long as its sheet is up. Lives on the main queue.
class TagReadingApp {
public:
    TagReadingApp(const SFNFCTagReaderUIController::Options& options, const std::function<void(const Error&)>& ended)
        : sheet_(queue_, options, ended) {
        sheet_.activatedHandler = [] { Terminal::current()->print("Ready for tags. Closing the sheet ends it."); };
        session_ = nfc::readTags(queue_, [this](const std::string& text) {
            Terminal::current()->print(formatText("tag \"%s\"", text));
            sheet_.tagScanned();
        });
        interrupt_ = Program::current().shared<Signals>()->handle(SIGINT, queue_, [ended] { ended({}); });
    }

private:
    const std::shared_ptr<Queue> queue_ = Program::current().mainQueue;
    SFNFCTagReaderUIController sheet_;
    Subscription session_, interrupt_;
};

Error inPlainWords(const Error& sheetError) {
    if (sheetError.code == kSFStatusInUse) return posixError(posix::busy, "another card is up");
    if (sheetError.is(posix::domain, posix::timedOut))
        return posixError(posix::timedOut, "no sheet has come up: conveyd or the home process does not answer");
    if (sheetError.code == kSFStatusUnknown) return posixError(posix::notConnected, "the device shows no cards");
    return namingDaemon(sheetError, "conveyd");
}

}  // namespace

Result<void> nfcReadCommand(const Path&, Arguments arguments) {
    const SFNFCTagReaderUIController::Options options{
        .purpose = takeOption(arguments, "--purpose"),
        .mode = takeFlag(arguments, "--once") ? kSFNFCTagReaderModeOnce : 0};
    if (!arguments.empty() || !isUtf8(options.purpose.value_or(""))) return cli::misuse();

    const auto queue = Program::current().mainQueue;
    const Semaphore ended;
    std::optional<Error> end;
    std::optional<TagReadingApp> app;
    queue->sync([&] {
        app.emplace(options, [&](const Error& error) {
            if (!end) end = error;
            ended.signal();
        });
    });
    ended.wait();
    queue->sync([&] { app.reset(); });
    if (*end) return inPlainWords(*end);
    return {};
}

Result<void> nfcTagCommand(const Path&, Arguments arguments) {
    const Arguments texts = TRY(cli::operands(std::move(arguments)));
    if (texts.size() != 1 || !isUtf8(texts[0])) return cli::misuse();
    return nfc::holdTagToReader(texts[0]);
}
