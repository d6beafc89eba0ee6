/*
 * Checks a file's content against the type it is declared to have. A text is read to its end and
 * must be UTF-8; for another type the first bytes are held against the table of signatures. Errors
 * in reading are passed on as they are.
 */
#include "messaging/agents/Remoulder/FileValidation.h"

#include <algorithm>

#include "platform/filetypes/Types.h"
#include "platform/values/Text.h"

namespace {

using namespace std::string_view_literals;

// Unused places in the array stay empty, and beginsWith rejects an empty beginning; otherwise they
// would match every file.
struct Signature {
    std::string_view type;
    std::array<std::string_view, 5> beginnings;  // "?" stands for any byte
};

constexpr std::string_view boxed = "????ftyp";
constexpr std::size_t beginningSizeMax = 16;

// Beginnings with a zero byte need the sv suffix, since a plain literal would end at that byte:
// "\0\0\1" would come out empty.
constexpr Signature fileSignatures[] = {
    {types::jpeg, {"\xff\xd8\xff"}},
    {types::png, {"\x89PNG\r\n\x1a\n"}},
    {types::heic, {boxed}},
    {types::heif, {boxed}},
    {"image.avif", {boxed}},
    {"image.jpeg-2000", {"????jP  ", "\xff\x4f\xff\x51"}},
    {"image.gif", {"GIF87a", "GIF89a"}},
    {"image.tiff", {"II*\0"sv, "MM\0*"sv}},
    {"image.bmp", {"BM"}},
    {"image.webp", {"RIFF????WEBP"}},
    {"video.mp4", {boxed}},
    {"video.mov", {boxed, "????moov", "????mdat", "????wide", "????free"}},
    {"video.3gpp", {boxed}},
    {"video.mpeg", {"\0\0\1"sv}},
    {"video.avi", {"RIFF????AVI "}},
    {"video.matroska", {"\x1a\x45\xdf\xa3"}},
    {"video.webm", {"\x1a\x45\xdf\xa3"}},
    {types::m4a, {boxed}},
    {"audio.mp3", {"ID3", "\xff"}},
    {"audio.aac", {"ID3", "\xff", "ADIF"}},
    {"audio.wav", {"RIFF????WAVE"}},
    {"audio.aiff", {"FORM????AIF"}},
    {"audio.flac", {"fLaC"}},
    {"audio.ogg", {"OggS"}},
    {types::pdf, {"%PDF-"}},
    {types::epub, {"PK"}},
    {types::zip, {"PK"}},
    {"archive.gzip", {"\x1f\x8b"}},
};

// A file shorter than the beginning does not fit, because equal also compares the lengths.
bool beginsWith(std::string_view head, std::string_view beginning) {
    const auto fits = [](char wanted, char found) { return wanted == '?' || wanted == found; };
    return !beginning.empty() && std::ranges::equal(beginning, head.substr(0, beginning.size()), fits);
}

Result<void> validateText(const OpenFile& file) {
    const Error wrong = posixError(posix::badMessage, "the text is not UTF-8");
    std::string text;  // begins with the last character of the piece before, which may have been cut
    TRY(file.readInPieces(file.size, [&](const Bytes& piece) -> Result<void> {
        text += asText(piece);
        // Steps back over at most three continuation bytes to the start of the last character. If
        // a piece ends after the c3 of c3 a9, that byte is held back and checked together with the
        // a9 of the next piece.
        std::size_t last = text.size() - 1;
        while (last > 0 && text.size() - last < 4 && (text[last] & 0xc0) == 0x80) --last;
        if (!isUtf8(std::string_view(text).substr(0, last))) return wrong;
        text.erase(0, last);
        return {};
    }));
    // What is still held at the end must be whole, so a file that breaks off within a character is
    // refused.
    return isUtf8(text) ? Error() : wrong;
}

}  // namespace

Result<void> validateContent(const OpenFile& file, std::string_view type) {
    if (types::conformsTo(type, types::text)) return validateText(file);
    const Bytes head = TRY(file.read(0, beginningSizeMax));
    // The type must fit every signature it conforms to, by one of its beginnings. A type that
    // conforms to none passes.
    for (const Signature& signature : fileSignatures)
        if (types::conformsTo(type, signature.type) &&
            std::ranges::none_of(signature.beginnings, std::bind_front(beginsWith, asText(head))))
            return posixError(posix::badMessage, "the file is not of its declared type");
    return {};
}
