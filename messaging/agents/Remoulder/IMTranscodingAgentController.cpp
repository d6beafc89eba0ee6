/*
 * Turns HEIF pictures and HEVC movies into other formats, shrinks pictures to given limits, makes
 * previews and validates files and texts. Client paths are opened and created through sandbox_,
 * and the work then goes on with the open files. Conversions run on the main queue while the
 * calling thread waits in convertAndWait. Transcoded output gets a random name in ownFolder_,
 * where it stays for the client until a later start clears it away.
 */
#include "messaging/agents/Remoulder/IMTranscodingAgentController.h"

#include <sys/stat.h>

#include "messaging/agents/Remoulder/FileValidation.h"
#include "platform/chatterbase/Folders.h"
#include "platform/conversion/MediaConverter.h"
#include "platform/conversion/MovieHeader.h"
#include "platform/filetypes/Types.h"
#include "platform/queues/Program.h"
#include "platform/queues/Semaphore.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"

namespace {

constexpr std::size_t pictureBytesMax = 256 << 20;
constexpr Duration conversionLimit = 5min, previewLimit = 30s;  // previews of other pictures wait meanwhile
constexpr double leftoverSeconds = 3600;

// What a client has not fetched, or an earlier life has left.
void removeLeftovers(const Path& folder, Date now) {
    // The error code keeps a missing folder or a failed step from throwing: the iterator then
    // equals end and the loop is over.
    std::error_code problem;
    // lstat looks at a symbolic link itself, not its target, and remove_all likewise removes just
    // the link.
    for (std::filesystem::directory_iterator item(folder, problem), end; item != end; item.increment(problem))
        if (struct stat status;
            !lstat(item->path().c_str(), &status) && status.st_mtime < now.since1970 - leftoverSeconds)
            remove_all(item->path(), problem);
}

Result<void> copyInto(NewFile output, const OpenFile& source) {
    // putInPlace comes last, so a failed read or write returns before the output is put at its
    // path.
    TRY(source.readInPieces(source.size, [&](const Bytes& piece) { return output.write(piece); }));
    return output.putInPlace();
}

Result<void> writeInto(NewFile output, ByteView data) {
    TRY(output.write(data));
    return output.putInPlace();
}

// Must be called off the main queue: this thread blocks while the conversion is started, and later
// cancelled, over there.
Result<Path> convertAndWait(Program& program, const MediaSource& source, const Path& folder, Duration limit) {
    const Semaphore ended;
    // This stands if the limit passes before the callback has replaced it.
    Result<Path> outcome = posixError(posix::timedOut, "the conversion takes too long");
    Subscription conversion;
    program.mainQueue->sync([&] {
        conversion = MediaConversionManager::current()->enqueue(
            source, std::nullopt, folder, [](double) {},
            [&](const Result<Path>& output) {
                outcome = output;
                ended.signal();
            });
    });
    ended.wait(limit);
    // The callback refers to outcome and ended, which live in this frame, so the conversion has to
    // be cancelled before the function returns.
    program.mainQueue->sync([&] { conversion.cancel(); });
    return outcome;
}

// Keeps a PNG as one while that is small enough.
Result<std::pair<Bytes, const char*>> encodeAtMost(Image image, bool prefersPng, std::size_t sizeMax) {
    if (prefersPng)
        if (Bytes png = TRY(encodeImage(image, ImageFormat::png)); png.size() <= sizeMax)
            return std::pair(std::move(png), "png");
    // The second value names the format really used, since a PNG that is too large comes back as a
    // JPEG. The image is moved only here, because the PNG attempt still needed it intact.
    return std::pair(TRY(squeezedJpeg(std::move(image), sizeMax)), "jpeg");
}

}  // namespace

// ownFolder_ lies in the temporary directory, one of the three folders given to sandbox_, so the
// controller's own files pass through the same checks as a client's.
IMTranscodingAgentController::IMTranscodingAgentController(Program& program)
    : program_(program),
      ownFolder_(temporaryDirectory(program.device) / "Remoulder"),
      sandbox_({temporaryDirectory(program.device), smsFolder(program.device), messagesCacheFolder(program.device)}) {
    removeLeftovers(ownFolder_, program.engine.wallTime());
}

// replace_extension adds a missing dot, so both "jpeg" and ".mov" will do; an empty extension
// gives a name fit for a folder.
Path IMTranscodingAgentController::newPath(const Path& extension) const {
    return (ownFolder_ / program_.device.random.uuid().text()).replace_extension(extension);
}

// The tools take paths, so they get a copy in a folder that no client knows.
auto IMTranscodingAgentController::converted(OpenFile source, std::string_view type, Duration limit) const
    -> Result<Converted> {
    const bool isHEIF = types::conformsTo(type, types::heic) || types::conformsTo(type, types::heif);
    // The path under /proc/self/fd leads to the file that is already open, so the header comes
    // from the same file even if another now has its name.
    const bool isHEVC =
        SFIsVideo(type) && MovieHeader::of("/proc/self/fd/" + std::to_string(source.descriptor.get())).hasHEVC;
    if (!isHEIF && !isHEVC) return Converted{std::move(source)};
    if (isHEIF) {
        const PixelSize size = pixelSizeOf(TRY(source.read(0, imageHeadSize)));
        if (size.width == 0) return posixError(posix::badMessage, "Broken or unsupported HEIF");
        // Dividing avoids the overflow that width times height could bring, and the width is known
        // not to be 0 here. With a limit of 100 and a width of 30, a height of 3 passes and 4 does
        // not.
        if (size.height > photoPixelsMax / size.width)
            return posixError(posix::fileTooLarge, "The picture has too many pixels");
    }

    const Path folder = newPath({});
    // Clears away the input copy and the output on every way out. The output has been opened by
    // then, and an open file stays readable after its name is gone.
    const Subscription tidying([&] {
        std::error_code ignored;
        remove_all(folder, ignored);
    });
    const Path input = folder / "input" / ("media." + types::preferredExtension(type).value_or("mp4"));
    TRY(copyInto(TRY(sandbox_.create(input)), source));
    const Result<Path> output = convertAndWait(program_, {input, std::string(type), isHEIF, isHEVC}, folder, limit);
    // Without a converter the original is handed back as not new, so the caller goes on with it
    // instead of failing.
    if (output.error().is(mediaConversionErrorDomain, kMediaConversionUnavailable)) return Converted{std::move(source)};
    return Converted{TRY(sandbox_.open(TRY(output))), true};
}

// Answers the source path itself if nothing had to change, else a new file in ownFolder_.
// attempted is set before the picture is decoded, so it is true even when that fails; an error in
// opening or converting leaves the caller's false.
Result<Path> IMTranscodingAgentController::transcode(const Path& source, const std::string& type, std::size_t sizeMax,
                                                     std::int64_t dimensionMax, bool& attempted) const {
    const Converted input = TRY(converted(TRY(sandbox_.open(source)), type, conversionLimit));
    // The format is read from the converted file, so a HEIF that has become a JPEG is treated as a
    // picture from here on.
    const std::optional<ImageFormat> format = imageFormatOf(TRY(input.file.read(0, 16)));
    const bool isPicture = SFIsImage(type) && format;
    attempted = isPicture || input.isNew;
    if (isPicture) {
        // A dimensionMax of 0 or less means no bound on the sides.
        const std::int64_t side = dimensionMax > 0 ? dimensionMax : INT64_MAX;
        Photo photo = TRY(decodePhoto(TRY(input.file.readAll(pictureBytesMax)), {side, side}));
        // A picture that decoding left unchanged and that fits sizeMax is not encoded again, which
        // would cost quality. A 3 MB JPEG with a sizeMax of 1 MB is, even if its sides fit.
        if (photo.wasChanged || input.file.size > sizeMax) {
            const auto [data, extension] =
                TRY(encodeAtMost(std::move(photo.image), format == ImageFormat::png, sizeMax));
            const Path output = newPath(extension);
            TRY(writeInto(TRY(sandbox_.create(output)), data));
            return output;
        }
    }
    if (!input.isNew) return source;
    // The converted file has lost its folder with the return from converted, so it is copied from
    // the open descriptor to a path that the client can fetch.
    const Path output = newPath(input.file.path.extension());
    TRY(copyInto(TRY(sandbox_.create(output)), input.file));
    return output;
}

remoulder::Reply IMTranscodingAgentController::transcodeFileTransferContents(const Path& source,
                                                                             const std::string& type,
                                                                             std::size_t sizeMax,
                                                                             std::int64_t dimensionMax) const {
    bool attempted = false;
    const Result<Path> output = transcode(source, type, sizeMax, dimensionMax, attempted);
    return {.success = static_cast<bool>(output),
            .error = output.error(),
            .attemptedTranscode = attempted,
            .outputURLs = output ? std::vector{fileURLForPath(*output)} : std::vector<std::string>(),
            .transferURL = source.native(),
            .contexts = Array(),
            .additionalContext = Dictionary()};
}

Result<void> IMTranscodingAgentController::validateFileTransfer(const Path& file, const std::string& type) const {
    return validateContent(TRY(sandbox_.open(file)), type);
}

Result<void> IMTranscodingAgentController::validateTextRenderingForMessage(const std::optional<IMItem>& message) const {
    if (!message) return posixError(posix::invalidArgument, "there is no message");
    bool isValid = isUtf8(message->text) && isUtf8(message->subject);
    // A piece that is no dictionary or has no text counts as an empty string and passes.
    for (const Value& piece : message->body)
        isValid = isValid && isUtf8(piece.to<Dictionary>().value_or(Dictionary()).get("text", ""));
    return isValid ? Error() : posixError(posix::badMessage, "the text is not UTF-8");
}

Result<void> IMTranscodingAgentController::generatePreview(const Path& source, const Path& preview,
                                                           PixelSize bounds) const {
    OpenFile original = TRY(sandbox_.open(source));
    // Both paths go through the sandbox before any decoding, so a refused preview path costs no
    // conversion.
    NewFile output = TRY(sandbox_.create(preview));
    if (bounds.width <= 0 || bounds.height <= 0)
        return posixError(posix::invalidArgument, "a preview needs a width and a height");

    // No type is given, so it is worked out: a file that imageFormatOf does not know but that has
    // the boxed beginning is taken for HEIF. Movies such as MP4 share that beginning and take the
    // same way.
    const bool isHEIF = !imageFormatOf(TRY(original.read(0, 16))) && validateContent(original, types::heif);
    const Converted input = TRY(converted(std::move(original), isHEIF ? types::heif : types::image, previewLimit));
    Photo photo = TRY(decodePhoto(TRY(input.file.readAll(pictureBytesMax)), bounds));
    const bool isPng = types::forFileName(preview) == types::png;
    // With SIZE_MAX a PNG fits whatever its size, so a preview named as PNG does hold one; other
    // names get a JPEG.
    return writeInto(std::move(output), TRY(encodeAtMost(std::move(photo.image), isPng, SIZE_MAX)).first);
}

remoulder::Reply IMTranscodingAgentController::transcodeFileTransferData(const Bytes&, const std::string&) const {
    return {.success = true, .attemptedTranscode = false, .outputURLs = std::vector<std::string>(), .text = ""};
}

Result<void> IMTranscodingAgentController::generateSnapshotForMessageGUID(const std::string&,
                                                                          const std::string& balloonBundleID) const {
    return posixError(posix::notSupported, "there is no balloon plug-in " + balloonBundleID);
}
