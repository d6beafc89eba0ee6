#pragma once

#include "platform/values/Files.h"

namespace ether {

// The descriptor under which the neighbourhood process inherits its listening socket.
inline constexpr int inheritedListener = 3;

// The folder with the neighbourhood's socket, held locked. Programs connect, and the neighbourhood process begins and
// ends, only while they hold it: so there is never a second process, and nobody connects to one that is leaving.
class MeetingPlace {
public:
    // The folder that QUOLM_ETHER names, else one of the user's own.
    static Path usualFolder();
    // For what lasts: `state` in the folder that QUOLM_ETHER names, else a folder beside the user's devices.
    static Path usualStateFolder();
    // Another machine's, forwarded: only connected to, never replaced. Empty unless QUOLM_ETHER_SOCKET names one.
    static Path forwardedSocket();
    static Result<Descriptor> connectTo(const Path& socket);

    // Makes the folder if need be, and refuses one that others could write to. Waits for the lock.
    static Result<MeetingPlace> enter(const Path& folder);

    Result<Descriptor> connect() const;
    Result<Descriptor> listen() const;  // in place of a socket that was left behind
    void removeSocket() const;

private:
    explicit MeetingPlace(Descriptor folder) : folder_(std::move(folder)) {}

    Descriptor folder_;
};

}  // namespace ether
