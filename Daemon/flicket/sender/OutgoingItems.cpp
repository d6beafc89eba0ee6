/*
 * Sorts an app's items into files and other values, then checks the files and describes them in
 * the properties. splitOutFileURLs comes first and fills files_ and otherStuff_, writing a link
 * into a file where the receiver takes no links. validateFlicketItems then resolves and checks the
 * files on a later turn of the main queue and passes them to convertMediaItems, whose last
 * accepted file leads to finishValidation. Success and the first failure both end in complete.
 */
#include "Daemon/flicket/sender/OutgoingItems.h"

#include <algorithm>

#include "Daemon/flicket/peers/ReceiverFlags.h"
#include "Daemon/flicket/sender/FilePreview.h"
#include "Daemon/flicket/support/FlicketErrors.h"
#include "Daemon/status/FileHelpers.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/conversion/MediaConverter.h"
#include "platform/filetypes/Types.h"
#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"
#include "platform/values/PropertyList.h"
#include "platform/values/RegularFile.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"
#include "vuvidir/NodeKinds.h"
#include "vuvidir/OperationKeys.h"
#include "vuvidir/SFSharablePassword.h"

namespace {

constexpr std::string_view weblinkExtension = ".weblink", weblinkKey = "URL";
constexpr std::size_t weblinkSizeMax = 1 << 20;

// Gives nothing if the file cannot be read, is no property list or has no text under the key; the
// caller then sends the file itself.
std::optional<std::string> webURLFromInternetLocationFile(const Path& file) {
    const auto data = readRegularFile(file, weblinkSizeMax);
    const auto fields = data ? plist::readDictionary(*data) : data.error();
    return fields ? fields->at(weblinkKey).to<std::string>() : std::nullopt;
}

// No URL holds blanks and control characters, though people type them: a receiver drops such a link.
std::string withEscapedBlanks(std::string_view url) {
    std::string escaped;
    // A percent sign is kept, so that nothing is escaped twice: "a b%20c" becomes "a%20b%20c". The
    // letter is unsigned because bytes above 0x7F, as in UTF-8 text, could otherwise be negative
    // and pass for blanks.
    for (const unsigned char letter : url)
        escaped += letter <= ' ' || letter == 0x7F ? formatText("%%%02X", letter) : std::string(1, letter);
    return escaped;
}

// "www-example-com.weblink"
std::optional<std::string> weblinkName(std::string host) {
    // If the host is nothing but dots, the search gives npos and everything is erased. On the
    // empty text the next search gives npos too, and adding 1 wraps to 0, which erase accepts.
    host.erase(0, host.find_first_not_of('.'));
    host.erase(host.find_last_not_of('.') + 1);
    if (host.empty()) return {};
    std::ranges::replace(host, '.', '-');
    return host + std::string(weblinkExtension);
}

}  // namespace

// Stops at the first URL that fails; what was sorted before it stays in the members.
Result<void> OutgoingItems::splitOutFileURLs(const Array& items) {
    for (const Value& item : items) {
        if (const auto* url = item.as<std::string>())
            TRY(splitOutURL(*url));
        else
            otherStuff_.push_back(item);
    }
    return {};
}

Result<void> OutgoingItems::splitOutURL(const std::string& url) {
    const std::string scheme = schemeOfURL(url);
    if (scheme.empty()) {
        flicket_log.error("SDFlicketClient::URL has no scheme %@", url);
        return posixError(posix::invalidArgument);
    }
    if (isFileURL(url)) return addFileURL(url);

    // Tested before the cases for plain links, so that a credential goes encrypted or, when TRY
    // passes a refusal on, not at all.
    if (equalIgnoringCase(scheme, SFSharablePasswordURLSchemeForFlicket)) {
        otherStuff_.push_back(TRY(encryptedCredentialLink(url)));
    } else if (receiverTakesLinks()) {
        otherStuff_.push_back(withEscapedBlanks(url));
    } else {
        const auto file = internetLocationFile(url);
        if (!file) flicket_log.error("SDFlicketClient::internetLocationFile returned nil");
        files_.push_back(TRY(file));
        // Marks the file as the daemon's own; without this readableRealPath would ask whether the
        // app may read it.
        generatedFiles_.insert(*file);
    }
    return {};
}

// What a link file holds is the app's to send only if the app may read it, and under the rules for any other link.
Result<void> OutgoingItems::addFileURL(const std::string& url) {
    const auto path = createPosixPathFromURL(url);
    if (!path) return sharingOperationError(kSFOperationErrorInvalidFile);
    const Path file = *path;
    const bool isRead = file.extension() == weblinkExtension && receiverTakesLinks() && isReadable(file, app_.peer);
    const std::string link = isRead ? webURLFromInternetLocationFile(file).value_or("") : "";
    // A link without a scheme, or none at all, leaves the file to be sent as it is. So does a link
    // to another file, which also keeps this method and splitOutURL from calling each other
    // without end.
    if (!schemeOfURL(link).empty() && !isFileURL(link)) return splitOutURL(link);
    files_.push_back(file);
    return {};
}

bool OutgoingItems::receiverTakesLinks() const {
    return receiverSupportsURLs(person_) && !SDStatusMonitor::sharedMonitor()->enableWeblink();
}

// Each refusal answers the same notPermitted error, and only the log tells the reason. The link is
// encrypted with the public key from the certificate held for the person's real name, hence the
// tests for an empty name and for a missing certificate.
Result<std::string> OutgoingItems::encryptedCredentialLink(const std::string& url) const {
    flicket_log.notice("Found Credential to Flicket");
    const auto refuse = [](std::string_view reason, const auto&... arguments) {
        flicket_log.error(reason, arguments...);
        return posixError(posix::notPermitted);
    };
    if (!SFAppMayShareCredentials(app_.bundleID))
        return refuse("### Sending credentials from %@ is not permitted", app_.bundleID);
    if (person_.hasKind(kSFNodeKindUnknown)) return refuse("Sending credentials to non-contacts is not permitted");
    if (person_.realName.empty()) return refuse("### Cannot get receiver's public key, no VelmarID");
    const auto certificate = SDStatusMonitor::sharedMonitor()->copyCertificateForRealName(person_.realName);
    if (!certificate) return refuse("### Cannot get receiver's public key, no cached cert");

    const auto credential = SFSharablePasswordForURL(url);
    const auto link =
        credential ? SFSharablePasswordFlicketURLEncryptedString(*credential, certificate->publicKey()) : std::nullopt;
    if (!link) return refuse("### No credential URL to Flicket?");
    return *link;
}

Result<Path> OutgoingItems::internetLocationFile(const std::string& url) {
    const auto name = weblinkName(hostOfURL(url));
    // The host is the only source of the file's name, so a URL with an empty host, or one of dots
    // alone, is refused.
    if (!name) return posixError(posix::invalidArgument);
    const Path file = TRY(storage_->newFolder()) / *name;
    const auto written = replaceFile(file, TRY(plist::write(Dictionary{{weblinkKey, url}})));
    if (written) return file;
    flicket_log.error("SDFlicketClient::PropertyListWrite %@", written.error());
    return written.error();
}

Array OutgoingItems::fileURLs() const {
    Array urls;
    for (const Path& file : files_) urls.push_back(fileURLForPath(file));
    return urls;
}

void OutgoingItems::validateFlicketItems(Converting converting, Completion completion) {
    converting_ = std::move(converting);
    completion_ = std::move(completion);
    // Put off to a later turn, so that the caller has returned before the completion can run and
    // perhaps destroy this object. The guard drops the call if the object has gone by then.
    Program::current().mainQueue->async(lifetime_.guard([this] {
        // Has to end here without files: the media steps finish when the last file is accepted, so
        // with none the completion would not be called. Other values alone are a success; nothing
        // at all is an error.
        if (files_.empty())
            return complete(otherStuff_.empty() ? sharingOperationError(kSFOperationErrorNoFiles) : Error{});
        const auto checked = checkGivenFiles();
        checked ? convertMediaItems() : complete(checked.error());
    }));
}

// Before anything is made of them: a converted copy is the daemon's own, and nobody asks whether the app may read it.
Result<void> OutgoingItems::checkGivenFiles() {
    // From here on files_ holds real paths, and later lookups by path rely on that.
    for (Path& file : files_) file = TRY(readableRealPath(file));
    return {};
}

Result<Path> OutgoingItems::readableRealPath(const Path& file) const {
    std::error_code problem;
    // Resolved before the question of access, which is thus put for the file that a symbolic link
    // leads to and not for the link.
    const Path real = canonical(file, problem);
    if (problem) {
        flicket_log.error("SDFlicketClient::realpath(%s) failed with error %d", file, problem.value());
        return sharingOperationError(kSFOperationErrorInvalidFile);
    }
    if (generatedFiles_.contains(real) || isReadable(real, app_.peer)) return real;
    const auto name = copyLocalizedFileName(real);
    flicket_log.error("validateFlicketItems fileURL: %@, fileName: %@", real, name);
    return name ? sharingOperationError(kSFOperationErrorFileNotReadable, *name)
                : sharingOperationError(kSFOperationErrorInvalidFile);
}

// Runs once the files have their final form, after conversion and clamping, so that the preview,
// the common folder and the flags describe what is really offered.
void OutgoingItems::finishValidation() {
    if (files_.size() == 1) generatePreviewForFileURL(files_.front(), app_.bundleID, properties_);
    const Path base = *copyCommonParent(files_);
    Array dictionaries;
    for (const Path& file : files_) {
        if (file.has_filename())
            dictionaries.push_back(fileDictionary(file, base));
        else
            flicket_log.error("SDFlicketClient::kURLNameKey %@", file);
    }
    properties_[kSFOperationFilesKey] = std::move(dictionaries);
    // True as soon as one file is in the newer format; the flag in each file's dictionary tells
    // which.
    properties_[kSFOperationConvertMediaFormatsKey] = !inNewerFormat_.empty();
    complete({});
}

Dictionary OutgoingItems::fileDictionary(const Path& file, const Path& base) const {
    Dictionary entry{{kSFOperationFileIsDirectoryKey, isDirectory(file)},
                     {kSFOperationFileNameKey, file.filename().native()},
                     {kSFOperationConvertMediaFormatsKey, inNewerFormat_.contains(file)},
                     {kSFOperationFileQuelbPathKey, createRelativePath(file, base)}};
    const auto type = types::ofFile(file);
    // A file whose type cannot be told is still offered, only without the type keys.
    if (!type) return entry;
    entry[kSFOperationFileTypeKey] = *type;
    if (types::conformsTo(*type, kFileTypeStirpic)) {
        // The subtype follows the type that the name of the bundle's still image stands for: jpeg
        // if it is that, otherwise heic.
        const bool hasJPEG = types::forFileName(stillImageOfBundle(file).value_or(Path())) == types::jpeg;
        entry[kSFOperationtFileSubTypeKey] = hasJPEG ? types::jpeg : types::heic;
    }
    return entry;
}

// Resetting the lifetime first silences the guarded callbacks still on their way, so that none of
// them completes a second time. The completion is moved out before it is called because it may
// destroy this object; nothing here is touched after the call.
void OutgoingItems::complete(const Error& error) {
    lifetime_.reset();
    std::exchange(completion_, nullptr)(error);
}
