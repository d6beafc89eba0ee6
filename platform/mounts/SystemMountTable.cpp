#include "platform/mounts/SystemMountTable.h"

#include <fcntl.h>
#include <libmount.h>

#include <map>
#include <set>

#include "platform/mounts/RemountURL.h"
#include "platform/mounts/Unmounting.h"
#include "platform/queues/Engine.h"

namespace {

std::string_view textOrEmpty(const char* text) { return text ? text : ""; }

// Which mount stands where on which other.
class MountTree {
public:
    explicit MountTree(const std::vector<libmnt_fs*>& mounts) {
        for (libmnt_fs* mount : mounts) {
            byNumber_[mnt_fs_get_id(mount)] = mount;
            if (pathOf(mount) != "/") places_.emplace(mnt_fs_get_parent_id(mount), pathOf(mount));
        }
    }

    static std::string_view pathOf(libmnt_fs* mount) { return textOrEmpty(mnt_fs_get_target(mount)); }

    // Another stands on top of it, or on one of the folders on the way to it.
    bool isHidden(libmnt_fs* mount) const {
        if (places_.contains({mnt_fs_get_id(mount), pathOf(mount)})) return true;
        // The lowest mount may be its own parent.
        for (std::size_t depth = 0; mount && pathOf(mount) != "/" && depth < byNumber_.size(); ++depth) {
            const int parent = mnt_fs_get_parent_id(mount);
            const std::string_view path = pathOf(mount);
            for (std::size_t slash = path.find('/', 1); slash != path.npos; slash = path.find('/', slash + 1))
                if (places_.contains({parent, path.substr(0, slash)})) return true;
            mount = byNumber_.contains(parent) ? byNumber_.at(parent) : nullptr;
        }
        return false;
    }

private:
    std::map<int, libmnt_fs*> byNumber_;
    std::set<std::pair<int, std::string_view>> places_;  // the parent's number, and the path
};

MountedVolume volumeOf(libmnt_fs* mount) {
    const std::string_view fileSystem = textOrEmpty(mnt_fs_get_fstype(mount));
    return {.path = MountTree::pathOf(mount),
            .remountURL = remountURL(fileSystem, textOrEmpty(mnt_fs_get_source(mount))),
            .isOptical = fileSystem == "iso9660" || fileSystem == "udf",
            .isServedByProcess = fileSystem == "fuse" || fileSystem.starts_with("fuse.")};
}

}  // namespace

Result<std::vector<MountedVolume>> SystemMountTable::volumes() {
    const std::shared_ptr<libmnt_table> table(mnt_new_table(), mnt_unref_table);
    const std::shared_ptr<libmnt_iter> place(mnt_new_iter(MNT_ITER_FORWARD), mnt_free_iter);
    if (!table || !place) return posixError(posix::noMemory);
    if (const int problem = mnt_table_parse_file(table.get(), mountInfo_.c_str()))
        return errnoError(-problem, mountInfo_.native());

    std::vector<libmnt_fs*> mounts;
    for (libmnt_fs* mount; mnt_table_next_fs(table.get(), place.get(), &mount) == 0;) mounts.push_back(mount);
    const MountTree tree(mounts);
    std::vector<MountedVolume> shown;
    for (libmnt_fs* mount : mounts)
        if (!tree.isHidden(mount)) shown.push_back(volumeOf(mount));
    return shown;
}

Result<Subscription> SystemMountTable::watch(std::shared_ptr<Queue> queue, Task changed) {
    const std::shared_ptr<libmnt_monitor> monitor(mnt_new_monitor(), mnt_unref_monitor);
    if (!monitor) return posixError(posix::noMemory);
    const int problem = mnt_monitor_enable_kernel(monitor.get(), 1);
    const int events = problem < 0 ? problem : mnt_monitor_get_fd(monitor.get());
    if (events < 0) return errnoError(-events, "the mount monitor");
    Descriptor copy(fcntl(events, F_DUPFD_CLOEXEC, 0));
    if (!copy) return errnoError(errno, "the mount monitor");

    const auto lifetime = std::make_shared<Lifetime>();
    const auto readable = [monitor, queue, tell = Task(lifetime->guard(std::move(changed)))] {
        mnt_monitor_event_cleanup(monitor.get());
        queue->async(tell);
        return true;
    };
    const std::shared_ptr<Watch> watch = queue->engine.watch(std::move(copy), Watch::Event::readable, readable);
    watch->arm();
    return Subscription([watch, lifetime] {});
}

void SystemMountTable::unmount(const MountedVolume& volume, std::shared_ptr<Queue> queue, Done done) {
    std::make_shared<Unmounting>(volume, std::move(queue), std::move(done))->start();
}
