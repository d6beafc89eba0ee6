#pragma once

#include "platform/chatter/IMItem.h"
#include "platform/chatterbase/RemoulderMessages.h"
#include "platform/media/Photo.h"
#include "platform/queues/Time.h"
#include "platform/sandbox/SandboxFolders.h"

class Program;

// The media work. Whatever path it is given goes through its sandbox folders. For any queue but the main one: a call
// takes as long as its work, and waits for the main queue during a conversion.
class IMTranscodingAgentController {
public:
    static constexpr std::string_view bitmapMarker = "marker.bitmap";

    explicit IMTranscodingAgentController(Program& program);

    remoulder::Reply transcodeFileTransferContents(const Path& source, const std::string& type, std::size_t sizeMax,
                                                   std::int64_t dimensionMax) const;
    Result<void> validateFileTransfer(const Path& file, const std::string& type) const;
    Result<void> validateTextRenderingForMessage(const std::optional<IMItem>& message) const;
    Result<void> generatePreview(const Path& source, const Path& preview, PixelSize bounds) const;  // PNG or JPEG

    // There are no balloon plug-ins: the first gives no files, and the second fails.
    remoulder::Reply transcodeFileTransferData(const Bytes& payload, const std::string& balloonBundleID) const;
    Result<void> generateSnapshotForMessageGUID(const std::string& guid, const std::string& balloonBundleID) const;

private:
    struct Converted {
        OpenFile file;
        bool isNew = false;  // then it has no name any more
    };

    // A HEIF picture as a JPEG and an HEVC video as H.264, where the tool for that is installed; else the file itself.
    Result<Converted> converted(OpenFile source, std::string_view type, Duration limit) const;
    Result<Path> transcode(const Path& source, const std::string& type, std::size_t sizeMax, std::int64_t dimensionMax,
                           bool& attempted) const;
    Path newPath(const Path& extension) const;

    Program& program_;
    const Path ownFolder_;
    const SandboxFolders sandbox_;
};
