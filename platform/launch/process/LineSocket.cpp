/*
 * Carries messages over Unix sockets that keep packets apart: the encoded fields are the packet's
 * data, while a descriptor and the sender's process number travel beside it as control data.
 * Sending and receiving pass MSG_DONTWAIT, so whoever wants to wait calls awaitSocket() first, as
 * awaitMessage() does. askLauncher() strings the pieces together for one question and its answer.
 */
#include "platform/launch/process/LineSocket.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <cstring>

#include "platform/launch/process/DeviceFolder.h"
#include "platform/values/Binary.h"

namespace launch {
namespace {

// Bounds both directions: sendMessage() refuses more, and receiveMessage() has a buffer of this
// size, so what is sent here fits there.
constexpr std::size_t messageSizeMax = 64 << 10;
constexpr Duration answerTimeMax = 30s;

// Makes the kernel attach the sender's credentials to what this socket receives. Sockets accepted
// from a listener inherit the option, so it is set there before anyone can connect.
Result<void> askForSenders(int socket) {
    const int on = 1;
    if (setsockopt(socket, SOL_SOCKET, SO_PASSCRED, &on, sizeof on)) return errnoError(errno);
    return {};
}

// A socket's path ends at 107 bytes, so it goes through a descriptor of the folder.
Result<void> atSocketFile(const Path& folder, int socket, int (*call)(int, const sockaddr*, socklen_t)) {
    const Descriptor opened = TRY(openFile(folder, O_PATH | O_DIRECTORY));
    sockaddr_un address{.sun_family = AF_UNIX};
    // With descriptor 7 this gives /proc/self/fd/7/launcher.sock, 29 characters however long the
    // folder's path is. The descriptor has to stay open until the call has returned.
    std::snprintf(address.sun_path, sizeof address.sun_path, "/proc/self/fd/%d/%s", opened.get(), socketName);
    if (TEMP_FAILURE_RETRY(call(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address)))
        return errnoError(errno, (folder / socketName).native());
    return {};
}

void readControl(msghdr& header, Message& message) {
    for (cmsghdr* part = CMSG_FIRSTHDR(&header); part; part = CMSG_NXTHDR(&header, part)) {
        if (part->cmsg_type == SCM_CREDENTIALS) {
            ucred sender;
            std::memcpy(&sender, CMSG_DATA(part), sizeof sender);
            message.sender = sender.pid;
        }
        // The length counts the header too: with two descriptors it is CMSG_LEN(8), so the loop
        // runs at 0 and 4 and stops at 8. Padding in the control buffer can let in more than one,
        // and each needs an owner or it would stay open; the last one is kept.
        for (std::size_t at = 0; part->cmsg_type == SCM_RIGHTS && CMSG_LEN(at) < part->cmsg_len; at += sizeof(int)) {
            int number;
            std::memcpy(&number, CMSG_DATA(part) + at, sizeof number);
            message.parcel = std::make_shared<Parcel>(Parcel{Descriptor(number)});  // closes an earlier one
        }
    }
}

}  // namespace

Result<LinePair> makeLinePair() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends)) return errnoError(errno, "a new line");
    // Both ends have an owner before the next step can fail, so an early return closes them.
    LinePair pair{Descriptor(ends[0]), Descriptor(ends[1])};
    TRY(askForSenders(pair.launchers.get()));
    return pair;
}

Result<Descriptor> listenAtDevice(const Path& folder) {
    Descriptor listener(socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    // The file takes its mode from the socket, so it is never open to others.
    if (!listener || fchmod(listener.get(), ownerOnlyFile)) return errnoError(errno, socketName);
    TRY(askForSenders(listener.get()));
    // bind() fails on a name that exists, even one left by a launcher that has ended. This would
    // also take the name from a live one, so the caller must know that there is none.
    unlink((folder / socketName).c_str());
    TRY(atSocketFile(folder, listener.get(), bind));
    if (listen(listener.get(), SOMAXCONN)) return errnoError(errno, socketName);
    return listener;
}

Result<Descriptor> connectToDevice(const Path& folder) {
    Descriptor line(socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0));
    if (!line) return errnoError(errno, socketName);
    const Error error = atSocketFile(folder, line.get(), connect).error();
    // A missing file and a file at which nobody listens mean the same to the caller: no launcher
    // is running.
    if (error.code == posix::noSuchFile || error.code == posix::connectionRefused) return deviceNotRunning(folder);
    if (error) return error;
    return line;
}

Result<void> sendMessage(int socket, const Message& message) {
    Bytes data;
    binary::encode(message.fields, data);
    if (data.size() > messageSizeMax) return posixError(posix::messageTooLong);

    iovec piece{data.data(), data.size()};
    msghdr header{.msg_iov = &piece, .msg_iovlen = 1};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))]{};
    if (message.parcel) {
        header.msg_control = control;
        header.msg_controllen = sizeof control;
        cmsghdr* part = CMSG_FIRSTHDR(&header);
        part->cmsg_len = CMSG_LEN(sizeof(int));
        part->cmsg_level = SOL_SOCKET;
        part->cmsg_type = SCM_RIGHTS;
        // The kernel gives the receiver a descriptor of its own, so the parcel here still owns
        // this one and closes it.
        const int number = message.parcel->descriptor.get();
        std::memcpy(CMSG_DATA(part), &number, sizeof number);
    }
    // A packet goes whole or not at all, so a full socket leaves nothing half sent. Without
    // MSG_NOSIGNAL a peer that has gone would raise SIGPIPE instead of giving an error.
    if (sendmsg(socket, &header, MSG_DONTWAIT | MSG_NOSIGNAL) < 0) return errnoError(errno);
    return {};
}

Result<Message> receiveMessage(int socket) {
    std::uint8_t data[messageSizeMax];
    iovec piece{data, sizeof data};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(ucred)) + CMSG_SPACE(sizeof(int))];
    msghdr header{.msg_iov = &piece, .msg_iovlen = 1, .msg_control = control, .msg_controllen = sizeof control};
    const ssize_t size = recvmsg(socket, &header, MSG_DONTWAIT | MSG_CMSG_CLOEXEC);
    // A peer that has gone with unread input is reported once, ahead of what it had sent.
    if (size < 0 && errno == ECONNRESET) return receiveMessage(socket);
    if (size < 0) return errnoError(errno);

    Message message;
    // Comes before the checks, so that a descriptor in a packet that is then refused has an owner
    // and gets closed.
    readControl(header, message);
    if (size == 0) return posixError(posix::notConnected, "the line to the launcher has ended");
    // The kernel throws away what does not fit into the buffer, so a cut packet is refused without
    // decoding it.
    std::optional<Value> value = header.msg_flags & MSG_TRUNC ? std::nullopt : binary::decode(ByteView(data, size));
    if (!value || !value->as<Dictionary>()) return posixError(posix::badMessage);
    message.fields = std::move(*value->as<Dictionary>());
    return message;
}

// True also when the socket has failed or its peer has hung up, so the next call on it may still
// give an error. A signal starts the wait afresh with the full limit.
bool awaitSocket(int socket, short events, Duration limit) {
    pollfd polled{socket, events, 0};
    return TEMP_FAILURE_RETRY(poll(&polled, 1, static_cast<int>(limit / 1ms))) > 0;
}

Result<Message> awaitMessage(int socket) {
    if (!awaitSocket(socket, POLLIN, answerTimeMax)) return posixError(posix::timedOut, "the launcher does not answer");
    return receiveMessage(socket);
}

Result<Message> askLauncher(const Path& folder, Dictionary request) {
    const Descriptor line = TRY(connectToDevice(folder));
    TRY(sendMessage(line.get(), {std::move(request)}));
    Message answer = TRY(awaitMessage(line.get()));
    // Whatever the launcher's reason was, the caller gets this one code; only the text tells them
    // apart.
    if (const auto* text = answer.fields.find<std::string>("error")) return posixError(posix::invalidArgument, *text);
    return answer;
}

}  // namespace launch
