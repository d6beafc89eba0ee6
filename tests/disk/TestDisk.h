#pragma once

#include "platform/values/Files.h"

// The disk of a test program that is linked with TestDisk.cpp, also for the libraries that it uses.
namespace testDisk {

void copySynced(const Path& folder, const Path& copy);  // what a power cut would leave of the folder now

// While this object is there nothing can be written to the files below the folder.
class Full {
public:
    explicit Full(const Path& folder);
    Full(const Full&) = delete;
    ~Full();
};

}  // namespace testDisk
