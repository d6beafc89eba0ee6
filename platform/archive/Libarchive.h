#pragma once

#include <archive.h>
#include <archive_entry.h>

// A function of libarchive: `LIBARCHIVE(archive_read_new)()`. The first one loads the library and the eleven that it
// needs. With them conveyd would take a sixth longer to start.
#define LIBARCHIVE(function)                                                                          \
    ([] {                                                                                             \
        static const auto found = reinterpret_cast<decltype(&function)>(findInLibarchive(#function)); \
        return found;                                                                                 \
    }())

void* findInLibarchive(const char* function);
