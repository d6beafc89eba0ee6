#include "platform/mounts/SystemMountTable.h"

#include <fcntl.h>

#include <algorithm>
#include <map>
#include <set>

#include "platform/mounts/RemountURL.h"
#include "platform/mounts/Unmounting.h"
#include "platform/queues/Engine.h"
#include "platform/values/Text.h"

namespace {

struct Mount {
    int number, parent;
    std::string path, fileSystem, source;
};

// The table writes blanks, line ends and backslashes as a backslash and three octal digits.
std::string unescaped(std::string_view field) {
    std::string text;
    for (std::size_t at = 0; at < field.size(); ++at) {
        int code = 0;
        const char* const digits = field.data() + at + 1;
        const bool isEscape = field[at] == '\\' && field.size() - at > 3 &&
                              std::from_chars(digits, digits + 3, code, 8).ptr == digits + 3;
        text += isEscape ? static_cast<char>(code) : field[at];
        if (isEscape) at += 3;
    }
    return text;
}

// "36 35 98:0 /in-the-volume /path options [tag:value]... - file-system source options-of-the-volume"
std::optional<Mount> mountIn(std::string_view line) {
    const std::vector<std::string> fields = split(line, ' ');
    if (fields.size() < 9) return {};
    const auto number = parseNumber<int>(fields[0]), parent = parseNumber<int>(fields[1]);
    const auto dash = std::find(fields.begin() + 6, fields.end(), "-");
    if (!number || !parent || fields.end() - dash < 3) return {};
    return Mount{*number, *parent, unescaped(fields[4]), unescaped(dash[1]), unescaped(dash[2])};
}

// Which mount stands where on which other.
class MountTree {
public:
    explicit MountTree(const std::vector<Mount>& mounts) {
        for (const Mount& mount : mounts) {
            byNumber_[mount.number] = &mount;
            if (mount.path != "/") places_.emplace(mount.parent, mount.path);
        }
    }

    // Another stands on top of it, or on one of the folders on the way to it.
    bool isHidden(const Mount& hidden) const {
        if (places_.contains({hidden.number, hidden.path})) return true;
        // The lowest mount may be its own parent.
        const Mount* mount = &hidden;
        for (std::size_t depth = 0; mount && mount->path != "/" && depth < byNumber_.size(); ++depth) {
            const std::string_view path = mount->path;
            for (std::size_t slash = path.find('/', 1); slash != path.npos; slash = path.find('/', slash + 1))
                if (places_.contains({mount->parent, path.substr(0, slash)})) return true;
            mount = byNumber_.contains(mount->parent) ? byNumber_.at(mount->parent) : nullptr;
        }
        return false;
    }

private:
    std::map<int, const Mount*> byNumber_;
    std::set<std::pair<int, std::string_view>> places_;  // the parent's number, and the path
};

MountedVolume volumeOf(const Mount& mount) {
    return {.path = mount.path,
            .remountURL = remountURL(mount.fileSystem, mount.source),
            .isOptical = mount.fileSystem == "iso9660" || mount.fileSystem == "udf",
            .isServedByProcess = mount.fileSystem == "fuse" || mount.fileSystem.starts_with("fuse.")};
}

}  // namespace

Result<std::vector<MountedVolume>> SystemMountTable::volumes() {
    const Bytes table = TRY(readFile(mountInfo_));
    std::vector<Mount> mounts;
    for (const std::string& line : split(asText(table), '\n'))
        if (auto mount = mountIn(line)) mounts.push_back(std::move(*mount));

    const MountTree tree(mounts);
    std::vector<MountedVolume> shown;
    for (const Mount& mount : mounts)
        if (!tree.isHidden(mount)) shown.push_back(volumeOf(mount));
    return shown;
}

// The table can always be read. A change is reported as an error of its descriptor, once.
Result<Subscription> SystemMountTable::watch(std::shared_ptr<Queue> queue, Task changed) {
    Descriptor table = TRY(openFile(mountInfo_, O_RDONLY));
    const auto lifetime = std::make_shared<Lifetime>();
    const auto tell = [queue, tell = Task(lifetime->guard(std::move(changed)))] {
        queue->async(tell);
        return true;
    };
    const std::shared_ptr<Watch> watch = queue->engine.watch(std::move(table), Watch::Event::hangUp, tell);
    watch->arm();
    return Subscription([watch, lifetime] {});
}

void SystemMountTable::unmount(const MountedVolume& volume, std::shared_ptr<Queue> queue, Done done) {
    std::make_shared<Unmounting>(volume, std::move(queue), std::move(done))->start();
}
