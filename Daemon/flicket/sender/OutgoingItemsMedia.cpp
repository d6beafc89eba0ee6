// How photos and videos are brought into forms that the receiver can show.

#include "Daemon/flicket/peers/ReceiverFlags.h"
#include "Daemon/flicket/sender/OutgoingItems.h"
#include "platform/conversion/MediaConverter.h"
#include "platform/filetypes/Types.h"
#include "platform/media/ImageCodec.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"
#include "platform/values/Archive.h"
#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

namespace {

// Progress counts in these units: a fraction of 0.25 becomes 25 of 100.
constexpr std::int64_t unitsOfConversions = 100;

std::optional<MediaCapabilities> capabilitiesOf(const SFNode& person) {
    const Bytes* data = person.mediaCapabilities.as<Bytes>();
    return data ? MediaCapabilities::fromOpaqueData(*data) : std::nullopt;
}

// Where file_size fails, as for a folder, the sizes of the contents are added up instead: parts of
// 300 and 50 bytes give 350. Symbolic links are left out, so the walk does not follow one in a
// circle. What cannot be read counts as 0.
std::int64_t sizeOfMedia(const Path& item) {
    std::error_code problem;
    const auto fileSize = static_cast<std::int64_t>(file_size(item, problem));
    if (!problem) return fileSize;
    std::int64_t size = 0;
    for (std::filesystem::directory_iterator part(item, problem), end; part != end; part.increment(problem))
        if (std::error_code absent; !part->is_symlink(absent)) size += sizeOfMedia(*part);
    return size;
}

// The copies by their originals. Gives up once nobody else holds the storage, since the send is over then.
std::map<Path, Path> clampPhotos(const std::vector<Path>& files, const std::weak_ptr<GeneratedFiles>& storage) {
    std::map<Path, Path> copies;
    for (const Path& file : files) {
        // Held for one photo at a time: the folder stays while a copy is written into it, and the
        // end of the send is noticed before the next photo.
        const auto held = storage.lock();
        if (!held) break;
        std::error_code unknown;
        if (!SFIsImage(types::forFileName(file)) || !is_regular_file(file, unknown)) continue;
        const auto folder = held->newFolder();
        // A photo that could not be copied is missing from the map, and takeClampedPhotos then
        // keeps the original.
        if (!folder || !copyImageForSharing(file, *folder / file.filename())) continue;
        flicket_log.notice("Clamped one image");
        copies[file] = *folder / file.filename();
    }
    return copies;
}

}  // namespace

// The files come back one by one, in the order in which they are ready.
void OutgoingItems::convertMediaItems() {
    const auto queue = Program::current().mainQueue;
    // Set before any file can be accepted, since accept() counts it down to find the last one. The
    // loop empties files_, and accept() fills it again.
    unacceptedCount_ = files_.size();
    for (Path& file : std::exchange(files_, {})) {
        const auto still = stillImageOfBundle(file);
        if (still && receiverSupportsGlintra(person_)) {
            flicket_log.info("attempting conversion of stirpic bundle %@", file);
        } else if (still) {
            flicket_log.info("attempting conversion of extracted photo from stirpic bundle %@", file);
            // checkGivenFiles saw only the bundle, so the photo inside it needs a check of its
            // own.
            const auto photo = readableRealPath(*still);
            // complete() resets the lifetime, so conversions already queued for earlier files do
            // not run.
            if (!photo) return complete(photo.error());
            file = *photo;
        } else {
            flicket_log.info("attempting conversion of %@", file);
        }
        queue->async(lifetime_.guard([this, file] { convertMediaItem(file); }));
    }
}

void OutgoingItems::convertMediaItem(const Path& file) {
    const auto source = MediaSource::open(file);
    // What cannot be opened as media, such as a text document, goes on unchanged.
    if (!source) return accept(file);
    const auto manager = MediaConversionManager::current();
    const auto capabilities = capabilitiesOf(person_);
    if (manager->preflight(*source, capabilities) != MediaCompatibility::conversionNeeded) {
        flicket_log.info("No conversion needed for %@", file);
        // Marks only files that keep their HEIF or HEVC content; finishValidation turns the marks
        // into flags.
        if (source->containsHEIFImage || source->containsHEVCVideo) inNewerFormat_.insert(file);
        return accept(file);
    }
    const auto folder = storage_->newFolder();
    // Without a folder this counts as a failed conversion, and the original is sent.
    if (!folder) return acceptConverted(file, folder.error());

    // A conversion that has ended, however, is complete, so that nobody waits for it.
    const auto progress = std::make_shared<Progress>(unitsOfConversions);
    const auto advance = [progress](double fraction) {
        progress->setCompletedUnitCount(static_cast<std::int64_t>(fraction * unitsOfConversions));
    };
    // Guarded twice, because the object may go between the converter's call and the turn on the
    // main queue. That hop also keeps acceptConverted from running inside enqueue().
    const auto done = lifetime_.guard([this, file, advance](const Result<Path>& output) {
        advance(1);
        Program::current().mainQueue->async(lifetime_.guard([this, file, output] { acceptConverted(file, output); }));
    });
    converting_(progress);
    conversions_.push_back(manager->enqueue(*source, capabilities, *folder, advance, done));
    // For a conversion cut off when this object is destroyed: the guarded callback is silent then,
    // so this fills the progress.
    conversions_.emplace_back([advance] { advance(1); });
}

// A failed conversion does not fail the send: the original is accepted in its place, and the
// archived error is kept for conversionResults().
void OutgoingItems::acceptConverted(const Path& given, const Result<Path>& output) {
    if (!output) {
        if (!output.error().is(mediaConversionErrorDomain, kMediaConversionUnavailable))
            flicket_log.error("failed to convert %@ with error %@", given, output.error());
        notConverted_[fileURLForPath(given)] = archive(output.error());
        return accept(given);
    }
    flicket_log.notice("Converted %@ to %@", given, *output);
    // Has to come before readableRealPath, which lets the daemon's own files pass without asking
    // about the app's access.
    generatedFiles_.insert(*output);
    const auto real = readableRealPath(*output);
    if (!real) {
        flicket_log.error("realPathURL returned NULL for file URL %@. Failing transfer with error %@", *output,
                          real.error());
        return complete(real.error());
    }
    std::error_code problem;
    // If the output is a folder, its visible children are the daemon's own too. For a plain file
    // the iterator fails and the loop does not run.
    for (std::filesystem::directory_iterator child(*real, problem), end; child != end; child.increment(problem))
        if (!child->path().filename().native().starts_with('.')) generatedFiles_.insert(*child);
    // Only the difference is applied: 1000 announced bytes, an original of 400 and a copy of 250
    // give 850. Without an announced size none is set.
    if (const auto announced = properties_.at(kSFOperationAnnouncedBytesKey).to<std::int64_t>())
        properties_[kSFOperationAnnouncedBytesKey] = *announced - sizeOfMedia(given) + sizeOfMedia(*real);
    converted_[fileURLForPath(given)] = fileURLForPath(*real);
    accept(*real);
}

Dictionary OutgoingItems::conversionResults() const {
    Dictionary results;
    if (!converted_.empty()) results[kSFOperationConvertedKey] = converted_;
    if (!notConverted_.empty()) results[kSFOperationNotConvertedKey] = notConverted_;
    return results;
}

// Has to be reached once for each file. With three files the first two calls return early and the
// third goes on to the next stage.
void OutgoingItems::accept(const Path& file) {
    files_.push_back(file);
    if (--unacceptedCount_ > 0) return;
    receiverSupportsWideGamutPhoto(person_) ? finishValidation() : convertWideGamutToClampedPhoto();
}

void OutgoingItems::convertWideGamutToClampedPhoto() {
    Program& program = Program::current();
    const auto take = lifetime_.guard([this](const std::map<Path, Path>& copies) { takeClampedPhotos(copies); });
    // The background work holds copies of the paths and only a weak hold on the storage, so it
    // does not keep the files of an ended send.
    program.background([&program, take, files = files_, storage = std::weak_ptr(storage_)] {
        // clampPhotos runs right here, off the main queue, as an argument worked out before
        // async() is called; only its result travels to the main queue.
        program.engine.blocking([&] { program.mainQueue->async(std::bind_front(take, clampPhotos(files, storage))); });
    });
}

void OutgoingItems::takeClampedPhotos(const std::map<Path, Path>& copies) {
    for (Path& file : files_) {
        const auto copy = copies.find(file);
        if (copy == copies.end()) continue;
        // The mark belongs to a path, so it is carried over to the copy before the next line
        // overwrites the original's path. Files without a copy keep their place and path.
        if (inNewerFormat_.contains(file)) inNewerFormat_.insert(copy->second);
        generatedFiles_.insert(file = copy->second);
    }
    finishValidation();
}
