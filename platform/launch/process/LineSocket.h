#pragma once

#include "platform/launch/MessagePipe.h"
#include "platform/values/Files.h"

// Lines to the launcher as sequenced-packet sockets: each packet is one dictionary, with at most one descriptor.
namespace launch {

// A program that the launcher starts finds its line under this descriptor, and this setting in its environment.
inline constexpr int inheritedLine = 3;
inline constexpr const char* inheritedLineSetting = "QUOLM_LINE";

struct LinePair {
    Descriptor launchers;  // learns from the kernel who sends each message
    Descriptor programs;
};
Result<LinePair> makeLinePair();

// The device's socket file, whatever the length of the folder's path.
Result<Descriptor> listenAtDevice(const Path& folder);
Result<Descriptor> connectToDevice(const Path& folder);

// Neither blocks: posix::tryAgain. At the end of the line: posix::notConnected.
Result<void> sendMessage(int socket, const Message& message);
Result<Message> receiveMessage(int socket);

bool awaitSocket(int socket, short events, Duration limit);  // blocks the thread
Result<Message> awaitMessage(int socket);                    // likewise, for a generous time

// Says a first word at the device's socket and waits for the answer. One that holds "error" becomes an Error.
Result<Message> askLauncher(const Path& folder, Dictionary request);

}  // namespace launch
