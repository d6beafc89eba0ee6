#pragma once

#include "platform/queues/Device.h"

// A folder in which entries of a library are put together, out of sight, before they are renamed into place. It goes
// with this object; one that a killed program has left goes when the next is made. May take long; for any thread.
class UnfinishedEntries {
public:
    static Result<std::unique_ptr<UnfinishedEntries>> make(Device& device);
    ~UnfinishedEntries();

    // Takes a file, or a folder of files, into the entry under its own name, and with its bytes shared where that can
    // be: as a clone, else as a hard link, else as a copy. Symbolic links are refused, since the item may be a
    // stranger's and lead to the user's own files.
    Result<void> addItem(const std::string& entry, const Path& item) const;
    Path pathOf(const std::string& entry) const { return folder_ / entry; }
    Result<void> finish(const std::string& entry, const Path& library) const;  // one that is there stays

private:
    UnfinishedEntries(Descriptor inUse, Path folder) : inUse_(std::move(inUse)), folder_(std::move(folder)) {}

    const Descriptor inUse_;
    const Path folder_;
};
