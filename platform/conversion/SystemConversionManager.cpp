/*
 * Turns photos and videos that a receiver cannot show into ones that it can, by external tools,
 * and copies what needs no change. `enqueue` puts a conversion at the end of a list, whose first
 * two run. Each conversion takes its parts in turn: it writes a part under a temporary name, moves
 * it into place, then goes on to the next or reports. Ending or cancelling takes the conversion
 * off the list, which lets the next one start.
 */
#include "platform/conversion/SystemConversionManager.h"

#include "platform/conversion/MediaFacts.h"
#include "platform/conversion/MovieHeader.h"
#include "platform/launch/process/Tool.h"
#include "platform/media/Photo.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"

namespace fs = std::filesystem;

namespace {

constexpr std::size_t runningMax = 2;

Error conversionError(MediaConversionError code, std::string text) {
    return {std::string(mediaConversionErrorDomain), code, std::move(text)};
}

launch::ToolRequest imageRequest(const Path& image, const Path& output) {
    return {.name = "heif-convert", .arguments = {"-q", "90", image, output}};
}

// The format and the protocol are fixed, or a "movie" that is a playlist would have other files and the network read.
launch::ToolRequest videoRequest(const Path& video, const Path& output, std::function<void(double)> progressed) {
    std::vector<std::string> arguments;
    const auto add = [&](std::initializer_list<std::string> more) { arguments.insert(arguments.end(), more); };
    // `-progress pipe:1` prints lines of key and value to standard output, which `readLine`
    // parses.
    add({"-nostdin", "-xerror", "-loglevel", "error", "-progress", "pipe:1"});
    add({"-f", "mov", "-protocol_whitelist", "file", "-i", "file:" + video.native()});
    add({"-map", "0:v:0", "-map", "0:a?", "-c:v", "libx264", "-pix_fmt", "yuv420p", "-c:a", "copy"});
    add({"-map_metadata", "0", "file:" + output.native()});  // else the date of filming is dropped
    // The length is read once, as the lambda is made; when it is not known, no progress is told.
    const auto readLine = [progressed, seconds = MovieHeader::of(video).seconds](const std::string& line) {
        constexpr std::string_view key = "out_time_us=";
        const auto microseconds = line.starts_with(key) ? parseNumber<double>(line.substr(key.size())) : std::nullopt;
        // 3,000,000 microseconds of a 12-second movie give 0.25. The cap of 0.99 keeps the tool's
        // figures from saying that all is done while the file is not yet in place.
        if (microseconds && seconds > 0) progressed(std::clamp(*microseconds / 1e6 / seconds, 0.0, 0.99));
    };
    return {.name = "ffmpeg", .arguments = std::move(arguments), .output = readLine};
}

}  // namespace

// One file, or the parts of a bundle one after the other. Destroying it ends its tool.
class SystemConversionManager::Conversion {
public:
    Conversion(MediaSource source, Capabilities receiver, Path folder)
        : source_(std::move(source)), receiver_(receiver), folder_(absolute(folder)) {}

    void start() {
        // `startWaitingLater` also calls this for conversions that already run, so a second call
        // does nothing.
        if (std::exchange(started_, true)) return;
        if (stillImageOfBundle(source_.file)) {
            bundle_ = folder_ / source_.file.filename();
            std::error_code problem;
            for (fs::directory_iterator part(source_.file, problem), end; part != end; part.increment(problem))
                parts_.push_back(*part);
        }
        // A single file is its own only part. So is a bundle that is empty or cannot be listed,
        // which then fails as "not a file".
        if (parts_.empty()) parts_ = {source_.file};
        convertPart(0);
    }

    std::function<void(double fraction)> progressed;
    std::function<void(Result<Path>)> finished;  // may destroy this object

private:
    void convertPart(std::size_t index) {
        // An absolute path begins with a slash, so `heif-convert` cannot take a name with a
        // leading dash for an option.
        const Path part = absolute(parts_[index]);
        const auto media = MediaSource::open(part);
        // The tools read meanings into the names that they are to write, so they get a plain one.
        const bool isImage = media && media->containsHEIFImage;
        // For a receiver that cannot show it, `a.heic` is written as `.converting.jpg` and then
        // becomes `a.jpg`; other files keep their extension.
        const Path extension = isImage && !media->isShownBy(receiver_) ? ".jpg" : part.extension();
        const Path output = folder_ / Path(".converting").concat(extension.native());
        const auto made = [=, this](const Error& error) {
            const Path name = part.filename().replace_extension(extension);
            const Result<Path> placed = error ? error : putInPlace(output, name);
            if (placed && index + 1 < parts_.size()) return convertPart(index + 1);
            // The callback is moved out of the member first, since it may destroy this object
            // while it runs.
            std::exchange(finished, nullptr)(placed && bundle_ ? *bundle_ : placed);
        };
        // A link in a bundle may lead to what the sending app may not read.
        if (std::error_code absent; !is_regular_file(symlink_status(part, absent)))
            return queue_->async(
                lifetime_.guard([made] { made(conversionError(kMediaConversionFailed, "not a file")); }));
        // A file that does not open as media, as a bundle may hold, is copied unchanged.
        if (!media || media->isShownBy(receiver_)) return copy(part, output, made);

        const auto request = isImage ? imageRequest(part, output) : videoRequest(part, output, progressed);
        const std::string package = isImage ? "libheif-examples" : "ffmpeg";
        tool_ = launch::runTool(request, queue_, [=](const Error& error) {
            // This error is taken to mean that the tool is not installed, hence the package name
            // in the text.
            if (error.is(posix::domain, posix::noSuchFile))
                return made(conversionError(kMediaConversionUnavailable, error.text + " (package " + package + ")"));
            if (error) return made(conversionError(kMediaConversionFailed, error.text));
            // The tool turns the picture, and yet copies the camera's word that it is to be turned.
            if (isImage) (void)setUpright(output);
            made({});
        });
    }

    void copy(const Path& part, const Path& output, std::function<void(const Error&)> done) const {
        // The copy blocks, so it runs in the background and holds its values without `this`; only
        // `done` is tied to the object's lifetime.
        queue_->program.background([queue = queue_, part, output, done = lifetime_.guard(std::move(done))] {
            std::error_code problem;
            queue->engine.blocking([&] { fs::copy_file(part, output, problem); });
            queue->async(std::bind_front(done, problem ? errnoError(problem.value()) : Error()));
        });
    }

    // For a file with several images `heif-convert` succeeds, but writes them under other names.
    Result<Path> putInPlace(const Path& output, const Path& name) const {
        std::error_code problem;
        if (!exists(output, problem)) return conversionError(kMediaConversionFailed, "it is not a single picture");
        const Path place = bundle_.value_or(folder_) / name;
        TRY(makeFolders(place.parent_path()));
        // `rename` would silently replace a file. If a bundle holds both `a.heic` and `a.jpg`, the
        // converted picture and the other want the same name, and the second to come fails.
        if (exists(place, problem)) return posixError(posix::exists);
        fs::rename(output, place, problem);
        if (problem) return errnoError(problem.value());
        return place;
    }

    const std::shared_ptr<Queue> queue_ = Program::current().mainQueue;
    const MediaSource source_;
    const Capabilities receiver_;
    const Path folder_;
    std::vector<Path> parts_;
    std::optional<Path> bundle_;  // the new one
    bool started_ = false;
    Subscription tool_;
    Lifetime lifetime_;
};

std::shared_ptr<MediaConversionManager> MediaConversionManager::current() {
    Program& program = Program::current();
    if (const auto published = program.find<MediaConversionManager>()) return published;
    return program.shared<SystemConversionManager>();
}

MediaCompatibility SystemConversionManager::preflight(const MediaSource& source, const Capabilities& receiver) {
    // The setting changes this answer alone: `enqueue` does not look at it.
    const bool goesAsItIs = source.isShownBy(receiver) || Facts().get(facts::keepOriginals);
    return goesAsItIs ? MediaCompatibility::noConversionNeeded : MediaCompatibility::conversionNeeded;
}

Subscription SystemConversionManager::enqueue(const MediaSource& source, const Capabilities& receiver,
                                              const Path& folder, std::function<void(double fraction)> progressed,
                                              std::function<void(const Result<Path>&)> done) {
    const auto conversion = conversions_.emplace_back(std::make_shared<Conversion>(source, receiver, folder));
    // Holds only weak pointers, as the conversion keeps `end` in its `finished` and would
    // otherwise keep itself alive. Once it is gone, `lock` gives null, which matches nothing in
    // the list, so cancelling late does nothing.
    auto end = weakly(
        this, [weak = std::weak_ptr(conversion)](SystemConversionManager& self) { self.remove(weak.lock().get()); });
    conversion->progressed = std::move(progressed);
    conversion->finished = [end, done = std::move(done)](const Result<Path>& output) mutable {
        end();
        done(output);
    };
    startWaitingLater();
    return Subscription(end);
}

void SystemConversionManager::remove(const Conversion* conversion) {
    if (conversions_.remove_if([&](const auto& listed) { return listed.get() == conversion; })) startWaitingLater();
}

// Later, so that a send which ends does not start its waiting conversions one by one as it drops those that run.
void SystemConversionManager::startWaitingLater() {
    Program::current().mainQueue->async(weakly(this, [](SystemConversionManager& self) {
        auto next = self.conversions_.begin();
        // With A and B running and C waiting, the end of A leaves B and C in front; `start`
        // ignores B and begins C.
        for (std::size_t count = 0; count < runningMax && next != self.conversions_.end(); ++count) (*next++)->start();
    }));
}
