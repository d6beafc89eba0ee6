#include "DemoApp/SDFlicketFakeTransfer.h"

#include <cmath>
#include <deque>

#include "Daemon/flicket/receiver/ReceiveFolder.h"
#include "Daemon/flicket/support/FlicketFiles.h"
#include "Daemon/flicket/support/FlicketProtocol.h"
#include "Daemon/status/FileHelpers.h"
#include "platform/filetypes/Types.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/progress/Progress.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/values/Archive.h"
#include "platform/values/Json.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

namespace {

using Factory = SDASharedItemsFactory;

constexpr Duration startDelay = 5s, stepDelay = 500ms, unpublishDelay = 2s;
constexpr int iconSideMax = 540;
constexpr std::int64_t firstTypeWithStoreKind = 3;

struct Step {
    Duration delay;
    Task work;
};

// What a fake transfer brings: files in its folder, or other items.
struct Staged {
    Array fileInfos, fileURLs, otherItems;
    std::int64_t fileBytes = 0;
};

Result<Path> writeDataToFile(ByteView data, std::string_view type) {
    const Path file = copyUserFolder(UserFolder::temporary).value_or(Path()) /
                      formatText("%@-%@.%@", types::description(type).value_or(std::string(type)),
                                 Device::current().random.uuid().text(), types::preferredExtension(type).value_or(""));
    TRY(replaceFile(file, data));
    return file;
}

// Text and data go as files, which last as long as the answer.
Subscription turnIntoFile(SDAItemSource& source) {
    const auto* data = std::get_if<Bytes>(&source.content);
    const auto* text = std::get_if<std::string>(&source.content);
    if (!data && !text) return {};
    const auto file =
        data ? writeDataToFile(*data, source.dataTypeID) : writeDataToFile(asBytes(*text), types::plainText);
    if (!file) return {};
    source.content = ItemURL{fileURLForPath(*file)};
    source.dataTypeID.clear();
    return Subscription([path = *file] { unlink(path.c_str()); });
}

std::optional<Path> fileOf(const SharedItem& item) {
    const auto* url = std::get_if<ItemURL>(&item);
    return url ? pathOfFileURL(url->text) : std::nullopt;
}

Value valueOf(const SharedItem& item) {
    if (const auto* url = std::get_if<ItemURL>(&item)) return url->text;
    if (const auto* text = std::get_if<std::string>(&item)) return *text;
    if (const auto* styled = std::get_if<AttributedString>(&item)) return Dictionary{{"Text", styled->text}};
    return {};
}

Dictionary SFGenerateFileInfoForURL(const Path& file) {
    return {{kSFOperationFileNameKey, file.filename().native()},
            {kSFOperationFileTypeKey, types::forFileName(file)},
            {kSFOperationFileIsDirectoryKey, false},
            {kSFOperationFileQuelbPathKey, createRelativePath(file, file.parent_path())}};
}

Result<Staged> stage(const std::vector<SharedItem>& items, const std::string& recordID) {
    const Result<Path> folder = makeReceiveFolder(recordID);
    if (!folder) {
        flicket_log.error("startFakeTransferWithItems createDirectoryAtURL failed %@", folder.error());
        return folder.error();
    }
    Staged staged;
    for (const SharedItem& item : items) {
        if (!fileOf(items.front())) {
            staged.otherItems.push_back(valueOf(item));
            continue;
        }
        const Path file = fileOf(item).value_or(Path()), copy = *folder / file.filename();
        std::error_code problem;
        if (!copy_file(file, copy, problem)) {
            const Error error = errnoError(problem.value());
            flicket_log.error("startFakeTransferWithItems copyItemAtURL %@ failed %@", file, error);
            return error;
        }
        staged.fileBytes += static_cast<std::int64_t>(file_size(copy, problem));
        staged.fileInfos.push_back(SFGenerateFileInfoForURL(copy));
        staged.fileURLs.push_back(fileURLForPath(copy));
    }
    return staged;
}

Dictionary generateFakeTransferData(const SDAItemSource& first, const Staged& staged) {
    return {{kSFOperationBundleIDKey, first.fakeBundleID},
            {kSFOperationFilesKey, staged.fileInfos},
            {kSFOperationItemsKey, staged.otherItems},
            {kSFOperationItemsDescriptionKey, first.subjectForActivityType(ActivityTypeFlicket)},
            {kSFOperationSenderComputerNameKey, "Ovrin's Pellix"},
            {kSFOperationSenderFirstNameKey, "Ovrin"},
            {kSFOperationSenderLastNameKey, "Tallowby"},
            {kSFOperationSenderCompositeNameKey, "Ovrin Tallowby"},
            {kSFOperationSenderIDKey, "0a17038a9g9y"},
            {kSFOperationSenderEmailKey, "ovrin@example.org"},
            {kSFOperationVerifiableIdentityKey, true}};
}

Dictionary withProgress(Dictionary data, std::int64_t bytesCopied, std::int64_t totalBytes, std::int64_t secondsLeft) {
    data.merge({{kHTTPHeaderContentType, kHTTPMimeTypeCPIO},
                {kSFOperationBytesCopiedKey, bytesCopied},
                {kSFOperationTotalBytesKey, totalBytes},
                {kSFOperationTimeRemainingKey, secondsLeft},
                {kSFOperationFilesCopiedKey, 0}});
    return data;
}

// Until none is left, or the progress is cancelled.
void playSteps(std::deque<Step> steps, const std::shared_ptr<Progress>& progress) {
    if (steps.empty()) return;
    const Duration delay = steps.front().delay;
    Program::current().mainQueue->after(delay, [steps = std::move(steps), progress]() mutable {
        if (progress->isCancelled()) return;
        steps.front().work();
        steps.pop_front();
        playSteps(std::move(steps), progress);
    });
}

}  // namespace

std::shared_ptr<SDFlicketFakeTransfer> SDFlicketFakeTransfer::sharedFakeTransfer() {
    Program& program = Program::current();
    if (!program.find<SDFlicketFakeTransfer>())
        if (const auto factory = Factory::sharedFactory())
            program.publish<SDFlicketFakeTransfer>(std::make_shared<SDFlicketFakeTransfer>(*factory));
    return program.find<SDFlicketFakeTransfer>();
}

Subscription SDFlicketFakeTransfer::playInto(std::shared_ptr<SDFlicketAlertManager> transferManager) {
    const auto fake = sharedFakeTransfer();
    if (!fake) return {};
    fake->transferManager = std::move(transferManager);
    fake->setDebugModeEnabled(true);
    return Subscription([fake] { fake->setDebugModeEnabled(false); });
}

void SDFlicketFakeTransfer::setDebugModeEnabled(bool enabled) {
    if (!enabled) return observers_.clear();
    if (!observers_.empty()) return;
    const std::vector<std::size_t> typeCounts = Factory::typeCounts();
    for (std::size_t category = 0; category < typeCounts.size(); ++category) {
        for (std::size_t type = 0; type < typeCounts[category]; ++type) {
            const std::string name = formatText("com.velmar.conveyd.fake.transfer.%ld.%ld", category, type);
            flicket_log.info("fakeTransfer notification observer %{public}@ (%{public}@)", name,
                             Factory::nameOf(category, type));
            const Task start = weakly(this, [=](auto& self) { self.startFakeTransferInCategory(category, type); });
            observers_.push_back(DistributedCenter::current()->observe(
                {.name = name, .behaviour = DistributedCenter::WhileSuspended::deliverImmediately},
                [start](const DistributedNotification&) { Program::current().mainQueue->after(startDelay, start); }));
        }
    }
}

void SDFlicketFakeTransfer::startFakeTransferInCategory(std::int64_t category, std::int64_t type) {
    Factory::ItemSources sources = factory_.sharedItemsInCategory(category, type);
    if (sources.empty())
        return flicket_log.error("startFakeTransferInCategory fakeTransfer %ld.%ld itemSources is nil", category, type);
    std::vector<Subscription> writtenFiles;
    for (SDAItemSource& source : sources) {
        if (category == Factory::objects) writtenFiles.push_back(turnIntoFile(source));
        if (category == Factory::storeLinks && type >= firstTypeWithStoreKind)
            source.subject = json::write(
                Dictionary{{SFFlicketActivitySubjectMain, source.subject},
                           {SFFlicketActivitySubjectTrovelStoreLinkType, type - firstTypeWithStoreKind + 1}});
    }
    startFakeTransferWithItemSources(sources);
}

void SDFlicketFakeTransfer::startFakeTransferWithItemSources(const Factory::ItemSources& sources) {
    const auto base = persistedTransfersBaseURL();
    if (!base) return;
    const std::string recordID = Device::current().random.uuid().text();
    const Path folder = *base / recordID;
    const Result<Staged> staged = stage(Factory::plainItemsFromItemSources(sources), recordID);
    if (!staged) return removeDestinationDirectory(folder / kReceiveFolderName);

    float duration = 0;
    std::int64_t total = staged->fileBytes;
    for (const SDAItemSource& source : sources) {
        duration += source.fakeDuration;
        total += source.fakeBytes;
    }
    const Dictionary data = generateFakeTransferData(sources.front(), *staged);
    Dictionary ask = data, finished = withProgress(data, total, total, 0);
    if (const auto preview = sources.front().thumbnailImageForActivityType(ActivityTypeFlicket, iconSideMax))
        ask[kSFOperationFileIconKey] = archive(scaledToFit(*preview, iconSideMax));
    if (!staged->fileURLs.empty()) finished[kSFOperationItemsKey] = staged->fileURLs;

    const auto manager = transferManager;
    const auto progress = std::make_shared<Progress>(total);
    std::deque<Step> steps;
    const auto addStep = [&](Duration delay, Task work) { steps.push_back({delay, std::move(work)}); };
    addStep({}, [=] {
        manager->askEventForRecordID(recordID, ask);
        progress->publish({.folder = folder});
        progress->setTransferState(Progress::TransferState::transferring);
    });
    const auto count = static_cast<std::int64_t>(duration / toSeconds(stepDelay));
    for (std::int64_t step = 1; step <= count; ++step) {
        addStep(stepDelay, [=] {
            const double secondsLeft = std::ceil(duration - toSeconds(step * stepDelay));
            progress->setCompletedUnitCount(total / count * step);
            progress->setEstimatedTimeRemaining(secondsLeft);
            manager->progressEventForRecordID(
                recordID, withProgress(data, total / count * step, total, std::lround(secondsLeft)));
        });
    }
    addStep(stepDelay, [=] {
        progress->setCompletedUnitCount(total);
        progress->setTransferState(Progress::TransferState::finished);
        manager->finishedEventForRecordID(recordID, finished);
    });
    addStep(unpublishDelay, [=] { progress->unpublish(); });
    playSteps(std::move(steps), progress);
}
