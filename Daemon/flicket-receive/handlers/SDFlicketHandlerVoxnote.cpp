#include "Daemon/flicket-receive/handlers/SDFlicketHandlerVoxnote.h"

#include "platform/libraries/RecordingLibrary.h"
#include "platform/urls/Urls.h"
#include "vuvidir/Logs.h"

namespace {
constexpr Duration recordingsImportLimit = 900s;
}

void SDFlicketHandlerVoxnote::triggerImport() {
    Program& program = Program::current();
    limit_.emplace(program.mainQueue, [this] { finishImport(false); }).arm(recordingsImportLimit);
    const auto import = [this, date = program.engine.wallTime()](const std::string& url, const Succeeded& done) {
        importRecording(url, date, done);
    };
    forEachItem(import, std::bind_front(&SDFlicketHandlerVoxnote::finishImport, this));
}

void SDFlicketHandlerVoxnote::importRecording(const std::string& url, Date date, const Succeeded& done) {
    const Path file = pathOfFileURL(url).value_or(Path());
    const std::string name = transfer->metaData.itemsDescription();
    const auto imported = onMainQueue([=, this](const Result<std::string>& recording) {
        if (!recording) {
            flicket_log.error("Recording import failed for item: %@", url);
            noteWhyNotImported(recording.error());
            return done(false);
        }
        if (!link_) link_ = "voxnote://" + *recording;
        removeItemAtURLToFreeUpSpace(url);
        done(true);
    });
    Program::current().shared<RecordingLibrary>()->importRecording(
        entryIdentifier(*transfer, url), file, name.empty() ? file.stem().native() : name, date, imported);
}

void SDFlicketHandlerVoxnote::finishImport(bool allImported) {
    if (!limit_) return;
    limit_.reset();
    if (!link_) return complete({.success = false});
    const auto opened = [this, allImported](bool) { complete({.success = allImported}); };
    openURLs({*link_}, opened, std::string(systemApps::voxnote.bundleID));
}
