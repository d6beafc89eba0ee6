#include "Daemon/browsing/SDNetworkEjecter.h"

#include <algorithm>

#include "Daemon/browsing/ServiceURLs.h"
#include "Daemon/status/FileHelpers.h"
#include "platform/mounts/MountTable.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

constexpr int ejectRoundsMax = 16;  // somebody may mount the volumes again and again

// As the mount table would spell it.
Path mountPointOf(const SFNode& node) {
    const Path path = Path(createPosixPathFromURL(node.mountPoint).value_or("")).lexically_normal();
    return path.has_filename() ? path : path.parent_path();
}

}  // namespace

int SDNetworkEjecter::start() {
    if (!settleProtocol()) return cannotBegin;
    Program::current().mainQueue->async(lifetime_.guard([this] { eject(); }));
    return succeeded;
}

void SDNetworkEjecter::stop() {
    browser_log.debug("SDNetworkEjecter::stop");
    lifetime_.reset();
}

void SDNetworkEjecter::eject() {
    if (!SFNodeIsMounted(*node_)) return notifyClientAboutEject(succeeded);
    if (SFNodeIsServer(*node_)) {
        std::optional<std::vector<Path>> mountPoints = mountPointsOfServer();
        if (!mountPoints) return notifyClientAboutEject(failed);
        if (!mountPoints->empty() || node_->mountPoint.empty()) return ejectMountPoints(*std::move(mountPoints));
    } else if (!SFNodeIsSharePoint(*node_)) {
        return notifyClientAboutEject(failed);
    }
    const Path mountPoint = mountPointOf(*node_);
    mountPoint.is_absolute() ? ejectMountPoints({mountPoint}) : notifyClientAboutEject(failed);
}

// By its host, since anybody can announce its name. No optical volume names its server.
std::optional<std::vector<Path>> SDNetworkEjecter::mountPointsOfServer() const {
    const auto volumes = MountTable::current()->volumes();
    if (!volumes) return std::nullopt;
    const std::string host = splitURL(node_->url).host;
    std::vector<Path> mountPoints;
    if (host.empty() || protocol == kSFNodeProtocolOptDisc) return mountPoints;
    for (const MountedVolume& volume : *volumes)
        if (!volume.isOptical && equalIgnoringCase(splitURL(volume.remountURL).host, host))
            mountPoints.push_back(volume.path);
    return mountPoints;
}

void SDNetworkEjecter::ejectMountPoints(std::vector<Path> mountPoints) {
    remaining_ = std::move(mountPoints);
    std::ranges::sort(remaining_);  // a volume inside another goes first
    ejectNext();
}

void SDNetworkEjecter::ejectNext() {
    if (remaining_.empty()) return ejectUncovered();
    const auto table = MountTable::current();
    const auto volumes = table->volumes();
    if (!volumes) return ejected(failed);
    const auto volume = std::ranges::find(*volumes, remaining_.back(), &MountedVolume::path);
    if (volume == volumes->end()) return ejected(succeeded);
    if (volume->remountURL.empty()) return ejected(failed);
    table->unmount(*volume, Program::current().mainQueue,
                   lifetime_.guard([this](const Error& error) { ejected(error.code); }));
}

// The volumes that have gone may have hidden further ones of the same server.
void SDNetworkEjecter::ejectUncovered() {
    if (firstFailure_ != succeeded || !SFNodeIsServer(*node_)) return notifyClientAboutEject(firstFailure_);
    std::optional<std::vector<Path>> uncovered = mountPointsOfServer();
    if (!uncovered) return notifyClientAboutEject(failed);
    if (uncovered->empty()) return notifyClientAboutEject(succeeded);
    ++rounds_ < ejectRoundsMax ? ejectMountPoints(*std::move(uncovered)) : notifyClientAboutEject(posix::busy);
}

void SDNetworkEjecter::ejected(std::int64_t status) {
    if (status == succeeded)
        ++ejectedCount_;
    else
        browser_log.error("Could not eject %@: %d", remaining_.back(), status);
    if (firstFailure_ == succeeded) firstFailure_ = status;
    remaining_.pop_back();
    ejectNext();
}

void SDNetworkEjecter::notifyClientAboutEject(std::int64_t status) {
    if (status == succeeded) {
        node_->mountPoint.clear();
        node_->connectionState = 0;
        SFNodeRemoveKind(*node_, kSFNodeKindConnected);
    }
    report(status, {{kSFOperationVolumesEjectedKey, ejectedCount_}});
}
