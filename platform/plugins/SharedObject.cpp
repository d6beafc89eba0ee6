#include "platform/plugins/SharedObject.h"

#include <dlfcn.h>

#include "platform/launch/Manifest.h"

Result<SharedObject> SharedObject::load(const Path& file) {
    std::error_code problem;
    const Path real = std::filesystem::canonical(file, problem);
    if (problem) return errnoError(problem.value(), file.native());
    for (const Path& path : {std::filesystem::absolute(file).parent_path(), real.parent_path(), real})
        TRY(Manifest::checkTrusted(path));
    void* handle = dlopen(real.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!handle) return posixError(posix::invalidArgument, dlerror());
    return SharedObject(handle);
}

Result<void*> SharedObject::symbol(const char* name) const {
    if (void* found = dlsym(handle_, name)) return found;
    return posixError(posix::invalidArgument, std::string("the plug-in has no function ") + name);
}
