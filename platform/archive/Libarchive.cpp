/*
 * Looks up a libarchive function by name, loads the library at the first call, and ends in fatal()
 * if either fails.
 */
#include "platform/archive/Libarchive.h"

#include <dlfcn.h>

#include "platform/values/Check.h"

void* findInLibarchive(const char* function) {
    static void* const library = dlopen("libarchive.so.13", RTLD_LAZY);
    void* const found = library ? dlsym(library, function) : nullptr;
    if (!found) fatal(dlerror());
    return found;
}
