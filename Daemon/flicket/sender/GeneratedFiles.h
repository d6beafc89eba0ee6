#pragma once

#include "platform/values/Files.h"

// Where the files lie that the daemon makes for one send. Each gets a folder of its own, so that two may have the
// same name. All go with this object. Used by one thread at a time.
class GeneratedFiles {
public:
    GeneratedFiles() = default;
    GeneratedFiles(const GeneratedFiles&) = delete;
    ~GeneratedFiles();

    static void removeLeftovers();  // of a daemon that was killed; at the start

    Result<Path> newFolder();  // a real path

private:
    Result<Path> tmpDirectory();

    std::optional<Path> tmpDirectoryToCleanUp_;
    int folderCount_ = 0;
};
