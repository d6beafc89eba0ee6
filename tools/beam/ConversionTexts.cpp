/*
 * Picks the files that a receiver could not show as they are, and words the messages about their
 * conversion and about conversions that failed.
 */
#include "tools/beam/ConversionTexts.h"

#include <algorithm>

#include "platform/conversion/MediaConverter.h"
#include "platform/log/Log.h"
#include "platform/urls/Urls.h"
#include "platform/values/Archive.h"
#include "tools/beam/Texts.h"
#include "vuvidir/OperationKeys.h"

namespace {

bool needsConversion(const MediaSource& source, const SFNode& receiver) {
    // A node with sibling nodes stands for several devices, and one that needs the conversion is
    // enough: with two of three able to show a video, it is still converted.
    if (const auto& devices = receiver.siblingNodes)
        return std::ranges::any_of(*devices, [&](const SFNodeRef& device) { return needsConversion(source, *device); });
    // Capabilities that are missing or not bytes count as empty data, and the preflight still
    // decides.
    const auto capabilities =
        MediaCapabilities::fromOpaqueData(receiver.mediaCapabilities.to<Bytes>().value_or(Bytes{}));
    return MediaConversionManager::current()->preflight(source, capabilities) == MediaCompatibility::conversionNeeded;
}

}  // namespace

std::vector<Path> filesToConvert(const std::vector<Path>& files, const SFNode& receiver) {
    std::vector<Path> found;
    // A file that does not open as a media source is passed over, so documents never count as
    // needing conversion.
    for (const Path& file : files)
        if (const auto source = MediaSource::open(file); source && needsConversion(*source, receiver))
            found.push_back(file);
    return found;
}

std::string convertingText(const std::vector<Path>& files, const std::string& receiver) {
    if (files.size() == 1) return formatText("Converting %s, since %s cannot show it.", files[0].filename(), receiver);
    return formatText("Converting %s, since %s cannot show them.", countText(files.size(), "item"), receiver);
}

std::vector<std::string> notConvertedLines(const Dictionary& results) {
    std::vector<std::string> lines;
    // Both fallbacks keep a line for every entry: a key that is no file URL is used as the path,
    // and an unreadable error becomes a default one.
    for (const auto& [url, error] : results.get(kSFOperationNotConvertedKey, Dictionary{}))
        lines.push_back(formatText("Cannot convert %s: %s. Sending it as it is.",
                                   pathOfFileURL(url).value_or(url).filename(),
                                   unarchive<Error>(error).value_or(Error{}).text));
    return lines;
}
