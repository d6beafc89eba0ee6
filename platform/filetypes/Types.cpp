#include "platform/filetypes/Types.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "platform/values/Text.h"

namespace types {
namespace {

struct Declaration {
    std::string_view identifier;
    std::string_view description;
    std::array<std::string_view, 2> parents;
    std::array<std::string_view, 4> extensions{};  // the preferred one first
};

constexpr std::string_view xml = "text.xml", sourceCode = "text.source-code", rawImage = "image.camera-raw";
constexpr std::string_view appTypePrefix = "com.";

constexpr Declaration declarations[] = {
    {item, "Item", {}},
    {data, "Data", {item}},
    {directory, "Directory", {item}},
    {folder, "Folder", {directory}},
    {package, "Package", {directory}},
    {symbolicLink, "Symbolic link", {item}},
    {url, "URL", {data}},
    {text, "Text", {data}},
    {image, "Image", {data}},
    {video, "Video", {data}},
    {audio, "Audio", {data}},
    {archive, "Archive", {data}},

    {plainText, "Plain text", {text}, {"txt", "text"}},
    {richText, "Rich text", {text}, {"rtf"}},
    {html, "HTML text", {text}, {"html", "htm"}},
    {xml, "XML text", {text}, {"xml"}},
    {contact, "Contact card", {text}, {"vcf", "vcard"}},
    {calendarEvent, "Calendar event", {text}, {"ics", "vcs"}},
    {"text.json", "JSON text", {text}, {"json"}},
    {"text.yaml", "YAML text", {text}, {"yaml", "yml"}},
    {"text.css", "Style sheet", {text}, {"css"}},
    {"text.email", "Email message", {text}, {"eml"}},
    {"text.gpx", "GPS track", {xml}, {"gpx"}},
    {"text.markdown", "Markdown text", {plainText}, {"md", "markdown"}},
    {"text.log", "Log file", {plainText}, {"log"}},
    {"text.csv", "Comma-separated values", {plainText}, {"csv"}},
    {"text.tsv", "Tab-separated values", {plainText}, {"tsv"}},
    {sourceCode, "Source code", {plainText}},
    {"text.c-source", "C source", {sourceCode}, {"c", "h"}},
    {"text.cpp-source", "C++ source", {sourceCode}, {"cpp", "cc", "cxx", "hpp"}},
    {"text.python-script", "Python script", {sourceCode}, {"py"}},
    {"text.shell-script", "Shell script", {sourceCode}, {"sh"}},
    {"text.javascript", "JavaScript", {sourceCode}, {"js"}},

    {jpeg, "JPEG image", {image}, {"jpeg", "jpg", "jpe"}},
    {png, "PNG image", {image}, {"png"}},
    {heic, "HEIC image", {image}, {"heic"}},
    {heif, "HEIF image", {image}, {"heif"}},
    {"image.avif", "AVIF image", {image}, {"avif"}},
    {"image.jpeg-2000", "JPEG 2000 image", {image}, {"jp2", "j2k"}},
    {"image.gif", "GIF image", {image}, {"gif"}},
    {"image.tiff", "TIFF image", {image}, {"tiff", "tif"}},
    {"image.bmp", "Bitmap image", {image}, {"bmp"}},
    {"image.webp", "WebP image", {image}, {"webp"}},
    {"image.icon", "Icon", {image}, {"ico"}},
    {"image.svg", "SVG image", {image, xml}, {"svg"}},
    {rawImage, "Camera raw image", {image}, {"raw", "cr2", "nef", "arw"}},
    {"image.dng", "Digital negative", {rawImage}, {"dng"}},

    {"video.mp4", "MPEG-4 video", {video}, {"mp4", "m4v"}},
    {"video.mov", "Movie", {video}, {"mov"}},
    {"video.mpeg", "MPEG video", {video}, {"mpg", "mpeg"}},
    {"video.3gpp", "3GPP video", {video}, {"3gp"}},
    {"video.avi", "AVI video", {video}, {"avi"}},
    {"video.matroska", "Matroska video", {video}, {"mkv"}},
    {"video.webm", "WebM video", {video}, {"webm"}},

    {m4a, "MPEG-4 audio", {audio}, {"m4a"}},
    {"audio.mp3", "MP3 audio", {audio}, {"mp3"}},
    {"audio.aac", "AAC audio", {audio}, {"aac"}},
    {"audio.wav", "Waveform audio", {audio}, {"wav"}},
    {"audio.aiff", "AIFF audio", {audio}, {"aiff", "aif"}},
    {"audio.flac", "FLAC audio", {audio}, {"flac"}},
    {"audio.ogg", "Ogg audio", {audio}, {"ogg", "oga", "opus"}},

    {pdf, "PDF document", {data}, {"pdf"}},
    {epub, "Electronic book", {data}, {"epub"}},
    {"document.postscript", "PostScript document", {data}, {"ps", "eps"}},
    {"document.word-processing", "Text document", {data}, {"odt", "docx", "doc"}},
    {"document.spreadsheet", "Spreadsheet", {data}, {"ods", "xlsx", "xls"}},
    {"document.presentation", "Presentation", {data}, {"odp", "pptx", "ppt"}},
    {"document.property-list", "Property list", {data}, {"plist"}},
    {"document.certificate", "Certificate", {data}, {"cer", "crt", "der", "pem"}},
    {"document.font", "Font", {data}, {"ttf", "otf"}},

    {zip, "Zip archive", {archive}, {"zip"}},
    {"archive.tar", "Tar archive", {archive}, {"tar"}},
    {"archive.cpio", "Cpio archive", {archive}, {"cpio"}},
    {"archive.gzip", "Gzip archive", {archive}, {"gz", "tgz"}},
    {"archive.bzip2", "Bzip2 archive", {archive}, {"bz2"}},
    {"archive.xz", "XZ archive", {archive}, {"xz"}},
    {"archive.zstd", "Zstandard archive", {archive}, {"zst"}},
    {"archive.7z", "7z archive", {archive}, {"7z"}},
    {"archive.disk-image", "Disk image", {archive}, {"iso", "img"}},

    // The photo library takes such a bundle as one picture.
    {stirpicBundle, "Stirpic", {package, image}, {"stirpic"}},
    {webLink, "Web link", {data}, {"weblink", "url"}},
    {pass, "Pass", {data}, {"pass"}},
    {note, "Note", {data}, {"jotterly"}},
    {configurationProfile, "Configuration profile", {xml}, {"configprofile"}},
    {codeyardItem, "Codeyard item", {package}, {"codeyard"}},
    {appPack, "App pack", {archive}, {"apppack"}},
};

const Declaration* find(std::string_view type) {
    const auto found = std::ranges::find_if(
        declarations, [&](const Declaration& declared) { return equalIgnoringCase(declared.identifier, type); });
    return found == std::end(declarations) ? nullptr : found;
}

bool extensionConformsTo(std::string_view extension, std::string_view ancestor) {
    const auto type = forExtension(extension);
    return type && conformsTo(*type, ancestor);
}

}  // namespace

bool isDeclared(std::string_view type) { return find(type); }

bool conformsTo(std::string_view type, std::string_view ancestor) {
    if (type.empty()) return false;
    if (equalIgnoringCase(type, ancestor)) return true;
    const Declaration* declared = find(type);
    return declared &&
           std::ranges::any_of(declared->parents, [&](auto parent) { return conformsTo(parent, ancestor); });
}

std::optional<std::string> forExtension(std::string_view extension) {
    if (extension.empty()) return std::nullopt;
    const std::string lowered = lowerAscii(extension);
    for (const Declaration& declared : declarations) {
        if (std::ranges::count(declared.extensions, lowered)) return std::string(declared.identifier);
    }
    return std::nullopt;
}

std::string forFileName(const Path& name) {
    const std::string dotted = (name.has_filename() ? name : name.parent_path()).extension();
    return forExtension(dotted.empty() ? dotted : dotted.substr(1)).value_or(std::string(data));
}

std::string forItem(const Path& name, bool isDirectory) {
    std::string named = forFileName(name);
    if (conformsTo(named, directory) == isDirectory) return named;
    return std::string(isDirectory ? folder : data);
}

Result<std::string> ofFile(const Path& path) {
    struct stat status {};
    if (::stat(path.c_str(), &status) != 0 && ::lstat(path.c_str(), &status) != 0) {
        return errnoError(errno, path.native());
    }
    if (S_ISLNK(status.st_mode)) return std::string(symbolicLink);
    return forItem(path, S_ISDIR(status.st_mode));
}

std::optional<std::string> description(std::string_view type) {
    const Declaration* declared = find(type);
    if (!declared) return std::nullopt;
    return std::string(declared->description);
}

std::optional<std::string> preferredExtension(std::string_view type) {
    const Declaration* declared = find(type);
    if (!declared || declared->extensions.front().empty()) return std::nullopt;
    return std::string(declared->extensions.front());
}

}  // namespace types

bool SFIsCoreType(std::string_view type) {
    const auto* declared = types::find(type);
    return declared && !declared->identifier.starts_with(types::appTypePrefix);
}

bool SFIsImage(std::string_view type) { return types::conformsTo(type, types::image); }
bool SFIsVideo(std::string_view type) { return types::conformsTo(type, types::video); }
bool SFIsStirpics(std::string_view type) { return types::conformsTo(type, types::stirpicBundle); }
bool SFIsVoiceMemo(std::string_view type) { return types::conformsTo(type, types::m4a); }
bool SFIsCalendarEvent(std::string_view type) { return types::conformsTo(type, types::calendarEvent); }
bool SFIsPDF(std::string_view type) { return types::conformsTo(type, types::pdf); }
bool SFIsePub(std::string_view type) { return types::conformsTo(type, types::epub); }

bool SFIsContact(std::string_view type, std::string_view extension) {
    return types::conformsTo(type, types::contact) || types::extensionConformsTo(extension, types::contact);
}

bool SFIsPass(std::string_view type, std::string_view extension) {
    return types::conformsTo(type, types::pass) || types::extensionConformsTo(extension, types::pass);
}

bool SFIsNote(std::string_view extension) { return types::extensionConformsTo(extension, types::note); }
bool SFIsProfile(std::string_view extension) {
    return types::extensionConformsTo(extension, types::configurationProfile);
}
bool SFIsCodeyardItem(std::string_view extension) { return types::extensionConformsTo(extension, types::codeyardItem); }
bool SFIsAppPack(std::string_view extension) { return types::extensionConformsTo(extension, types::appPack); }
