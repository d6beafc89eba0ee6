#pragma once

#include "platform/values/Files.h"

// The disk of a test program that is linked with TestDisk.cpp, also for the libraries that it uses.
namespace testDisk {

void copySynced(const Path& folder, const Path& copy);  // what a power cut would leave of the folder now

// While this object is there no file below the folder can grow, or none can be read.
class Trouble {
public:
    enum Kind { full, unreadable };

    explicit Trouble(const Path& folder, Kind kind = full);
    Trouble(const Trouble&) = delete;
    ~Trouble();
};

}  // namespace testDisk
