#pragma once

#include <map>

#include "platform/queues/Lifetime.h"
#include "platform/queues/Queue.h"
#include "platform/values/Files.h"

// The files of the picture cache. They are written and deleted in the background, in the order in which that was asked
// for. Lives on the main queue.
class PictureFolder {
public:
    PictureFolder();

    // Makes the folder if need be. Nothing once that has failed, or while the folder is disabled.
    std::optional<Path> path();
    std::optional<Path> pathForKey(const std::string& key);  // nothing for a key that is not hexadecimal
    std::optional<Path> mapPath();
    std::vector<Path> pictureFiles();

    // These two count what is still on its way to the disk.
    bool has(const std::string& key);
    std::optional<Bytes> read(const std::string& key);

    void write(const std::string& key, Bytes data);
    void remove(Path file);

    bool enabled = true;

private:
    const std::shared_ptr<Queue> worker_;
    std::map<std::string, std::shared_ptr<const Bytes>> onTheirWay_;
    bool invalid_ = false;
    Lifetime lifetime_;
};
