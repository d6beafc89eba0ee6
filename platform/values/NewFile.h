#pragma once

#include "platform/values/Files.h"

// A file that is being written. It has no name until it is put in place, so one that is given up, or whose program is
// killed, leaves nothing behind. Only where the file system does not allow that, or the name is too long, it lies
// beside its place meanwhile, and goes with this object.
class NewFile {
public:
    static Result<NewFile> create(const Path& path, unsigned mode = ownerOnlyFile);
    // In a folder that is open already; of the path only the last name is used.
    static Result<NewFile> create(Descriptor folder, const Path& path, unsigned mode = ownerOnlyFile);
    NewFile(NewFile&&) = default;
    ~NewFile();

    Result<void> write(ByteView data) const { return writeAll(file_.get(), data); }
    Result<Descriptor> descriptor() const;  // a further one
    // Syncs it, replaces what is there and syncs the folder: after a crash there is the old content or the new.
    Result<void> putInPlace();

    const Path path;

private:
    NewFile(Path path, Descriptor folder) : path(std::move(path)), folder_(std::move(folder)) {}

    bool moveInPlace(const std::string& name) const;
    bool linkInPlace();

    Descriptor folder_, file_;
    std::string nameBeside_;  // none while it is empty
};
