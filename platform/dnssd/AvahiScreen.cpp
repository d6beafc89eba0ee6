/*
 * Stands between Avahi and its event loop to filter incoming datagrams. Screen is a copy of the
 * loop's function table with watch_new replaced, so each internet socket that Avahi watches gets a
 * Reader in place of its own callback. The Reader peeks at the waiting datagram and either
 * discards it or calls Avahi, which then reads it as usual. While somebody waits for the loop's
 * lock, it does neither.
 */
#include "platform/dnssd/AvahiScreen.h"

#include <avahi-common/defs.h>
#include <avahi-common/watch.h>
#include <sys/socket.h>

#include <list>

#include "platform/values/Bytes.h"

namespace {

// 65536 bytes exceed the largest UDP payload, so a peek never cuts a datagram short.
constexpr std::size_t datagramSizeMax = 1 << 16;

// The layout is that of RFC 1035, section 4.1.
bool mayHoldAlias(ByteView packet) {
    constexpr std::size_t flagsAt = 2, questionCountAt = 4, headerSize = 12;
    constexpr std::size_t dataSizeAt = 8, recordHeadSize = 10, pointerSize = 2;
    constexpr std::uint8_t responseBit = 0x80, labelSizeMax = 63;
    const auto numberAt = [&](std::size_t at) { return readBigEndian(packet.subspan(at, sizeof(std::uint16_t))); };

    if (packet.size() < headerSize || !(packet[flagsAt] & responseBit)) return false;
    if (numberAt(questionCountAt) != 0) return true;  // no multicast response has questions
    // Walks names and records alike, whatever their section. For a first record named by a
    // pointer, at goes from 12 to 14, where the type is read; the data size is at 22, and with 4
    // bytes of data the next record starts at 28.
    for (std::size_t at = headerSize; at < packet.size();) {
        const std::uint8_t labelSize = packet[at];
        const bool isPointer = labelSize > labelSizeMax;
        // A label of 5 bytes advances by 6, the closing empty label by 1. A pointer takes 2 bytes
        // and also ends the name.
        at += isPointer ? pointerSize : 1 + labelSize;
        if (!isPointer && labelSize != 0) continue;  // the name goes on
        if (at + recordHeadSize > packet.size()) break;
        if (numberAt(at) == AVAHI_DNS_TYPE_CNAME) return true;
        at += recordHeadSize + numberAt(at + dataSizeAt);
    }
    return false;
}

bool isInternetSocket(int descriptor) {
    // Remains unspecified if the query fails, as for a descriptor that is no socket, which is then
    // watched unscreened.
    int family = AF_UNSPEC;
    socklen_t size = sizeof family;
    getsockopt(descriptor, SOL_SOCKET, SO_DOMAIN, &family, &size);
    return family == AF_INET || family == AF_INET6;
}

struct Reader {
    AvahiWatchCallback callback;
    void* context;
    const std::atomic<int>& waitingForLock;
    Bytes packet = Bytes(datagramSizeMax);

    // Avahi reads one datagram for each event.
    static void readable(AvahiWatch* watch, int socket, AvahiWatchEvent event, void* context) {
        auto& self = *static_cast<Reader*>(context);
        if (self.waitingForLock > 0) return;  // the loop lets go of the lock, and comes again
        // Peeking leaves the datagram queued for Avahi's own read, and not waiting keeps the loop
        // from blocking if it has vanished.
        const ssize_t size = recv(socket, self.packet.data(), self.packet.size(), MSG_PEEK | MSG_DONTWAIT);
        if (size < 0) return;
        // Reading zero bytes still consumes the whole datagram, which drops it; otherwise the
        // socket would stay readable with the same packet.
        if (mayHoldAlias(ByteView(self.packet).first(size)))
            recv(socket, nullptr, 0, MSG_DONTWAIT);
        else
            self.callback(watch, socket, event, self.context);
    }
};

struct Screen : AvahiPoll {
    Screen(const AvahiPoll& loop, const std::atomic<int>& waitingForLock)
        : AvahiPoll(loop), loop(loop), waitingForLock(waitingForLock) {
        // Only this entry differs. The watches returned are the loop's own, so the copied
        // functions for updating and freeing them still fit.
        watch_new = watch;
    }

    static AvahiWatch* watch(const AvahiPoll* poll, int descriptor, AvahiWatchEvent events, AvahiWatchCallback callback,
                             void* context) {
        const auto& self = *static_cast<const Screen*>(poll);
        if (isInternetSocket(descriptor)) {
            // The address is handed out as context, so readers live in a list, where adding more
            // does not move them.
            context = &self.readers.emplace_back(Reader{callback, context, self.waitingForLock});
            callback = Reader::readable;
        }
        // The loop gets its own table back, not the screen, which would lead straight back here.
        return self.loop.watch_new(&self.loop, descriptor, events, callback, context);
    }

    const AvahiPoll& loop;
    const std::atomic<int>& waitingForLock;
    mutable std::list<Reader> readers;  // a server keeps its few sockets for life
};

}  // namespace

std::shared_ptr<const AvahiPoll> withoutAliasRecords(const AvahiPoll& loop, const std::atomic<int>& waitingForLock) {
    // The shared_ptr remembers to destroy a Screen, readers included, although AvahiPoll has no
    // virtual destructor.
    return std::make_shared<Screen>(loop, waitingForLock);
}
