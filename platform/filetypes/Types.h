#pragma once

#include "platform/values/Files.h"

// The one table of file types. An identifier names a kind of content, and conforms to itself and to its parents at
// any distance. Identifiers and extensions are compared without regard to case; extensions have no dot.
namespace types {

inline constexpr std::string_view item = "base.item";  // every declared type conforms to it
inline constexpr std::string_view data = "base.data";  // a plain file
inline constexpr std::string_view directory = "base.directory";
inline constexpr std::string_view folder = "base.folder";    // a directory that the user browses
inline constexpr std::string_view package = "base.package";  // a directory that the user sees as one item
inline constexpr std::string_view symbolicLink = "base.symbolic-link";
inline constexpr std::string_view url = "base.url";
inline constexpr std::string_view text = "base.text";
inline constexpr std::string_view image = "base.image";
inline constexpr std::string_view video = "base.video";
inline constexpr std::string_view audio = "base.audio";
inline constexpr std::string_view archive = "base.archive";

inline constexpr std::string_view plainText = "text.plain";
inline constexpr std::string_view richText = "text.rtf";
inline constexpr std::string_view html = "text.html";
inline constexpr std::string_view contact = "text.vcard";
inline constexpr std::string_view calendarEvent = "text.calendar";
inline constexpr std::string_view jpeg = "image.jpeg";
inline constexpr std::string_view png = "image.png";
inline constexpr std::string_view heic = "image.heic";
inline constexpr std::string_view heif = "image.heif";
inline constexpr std::string_view m4a = "audio.m4a";
inline constexpr std::string_view pdf = "document.pdf";
inline constexpr std::string_view epub = "document.epub";
inline constexpr std::string_view zip = "archive.zip";

inline constexpr std::string_view stirpicBundle = "com.velmar.private.stirpic-bundle";  // a photo with its video
inline constexpr std::string_view webLink = "com.velmar.web-link";
inline constexpr std::string_view pass = "com.velmar.pass";
inline constexpr std::string_view note = "com.velmar.note";
inline constexpr std::string_view configurationProfile = "com.velmar.configuration-profile";
inline constexpr std::string_view codeyardItem = "com.velmar.codeyard-item";
inline constexpr std::string_view appPack = "com.velmar.app-pack";

bool isDeclared(std::string_view type);
bool conformsTo(std::string_view type, std::string_view ancestor);

// Nothing for an extension that names no declared type.
std::optional<std::string> forExtension(std::string_view extension);
// By the name's last extension alone; `data` when that tells nothing.
std::string forFileName(const Path& name);
// A directory is a `folder` unless its extension names a package, and a plain file is never of a directory's type.
std::string forItem(const Path& name, bool isDirectory);
// Of what lies at the path; a symbolic link is followed where it leads somewhere.
Result<std::string> ofFile(const Path& path);

// Nothing for an undeclared type, and no extension for an abstract one.
std::optional<std::string> description(std::string_view type);
std::optional<std::string> preferredExtension(std::string_view type);

}  // namespace types

inline constexpr std::string_view kFileTypeStirpic = types::stirpicBundle;

// Whether the platform itself declares the type, rather than an app.
bool SFIsCoreType(std::string_view type);

bool SFIsImage(std::string_view type);
bool SFIsVideo(std::string_view type);
bool SFIsStirpics(std::string_view type);
bool SFIsVoiceMemo(std::string_view type);
bool SFIsCalendarEvent(std::string_view type);
bool SFIsPDF(std::string_view type);
bool SFIsePub(std::string_view type);

// Either of the two may tell.
bool SFIsContact(std::string_view type, std::string_view extension);
bool SFIsPass(std::string_view type, std::string_view extension);

bool SFIsNote(std::string_view extension);
bool SFIsProfile(std::string_view extension);
bool SFIsCodeyardItem(std::string_view extension);
bool SFIsAppPack(std::string_view extension);
