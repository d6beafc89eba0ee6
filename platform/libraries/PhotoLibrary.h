#pragma once

#include "platform/libraries/Library.h"

// The device's photos and videos: Library/Photos/IDENTIFIER/ holds one asset under its file name. Nothing is decoded.
class PhotoLibrary : public Library {
public:
    struct Asset {
        Uuid localIdentifier;
        Path file;  // a folder for a photo with its video
    };

    explicit PhotoLibrary(Program& program = Program::current()) : Library(program, "Photos") {}

    // Creates an asset of each file, all of them or none, and leaves the files where they are. The caller draws the
    // identifiers, and an asset that is there already stays.
    void performChanges(std::vector<Asset> requests, Completion<void> done);

    // These read the folder, on the caller's thread.
    std::vector<Asset> assets() const;
    std::optional<Asset> assetWithLocalIdentifier(const Uuid& identifier) const;

private:
    Result<void> createAssets(const std::vector<Asset>& requests) const;
};
