#pragma once

#include "platform/values/Files.h"

// Another program's code in this process. It stays loaded, since objects that it has made may live on.
class SharedObject {
public:
    // Refuses, as for manifests, a file that another user could have written or put into its folder.
    static Result<SharedObject> load(const Path& file);

    // A function declared extern "C".
    template <class Function>
    Result<Function*> function(const char* name) const {
        return reinterpret_cast<Function*>(TRY(symbol(name)));
    }

private:
    explicit SharedObject(void* handle) : handle_(handle) {}
    Result<void*> symbol(const char* name) const;

    void* handle_;
};
