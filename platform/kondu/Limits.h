#pragma once

#include "platform/queues/Time.h"

// What a peer can make us hold. A frame holds at most binary::valueCountMax values in all, nested at most
// valueDepthMax deep, and a peer for whom more than Stream::unsentMax is unsent is dropped.
namespace kondu {

inline constexpr std::size_t frameSizeMax = 16 << 20;
inline constexpr std::size_t valuesPerFrameMax = 256;  // a method with its arguments, or the results
inline constexpr std::size_t unhandledMax = 1 << 20;   // beyond it reading pauses
// While a thread waits for a reply reading cannot pause. Beyond this the peer is dropped.
inline constexpr std::size_t unhandledWhileWaitingMax = 2 * frameSizeMax;
inline constexpr std::size_t unsentToServiceMax = 1 << 20;  // beyond it a client's send waits
inline constexpr Duration waitForReaderMax =
    10s;  // but not longer for a service that reads nothing: it may wait for us
inline constexpr std::size_t connectionsPerProcessMax = 256;
inline constexpr Duration firstWordLimit = 10s;
inline constexpr Duration lingerLimit = 5s;  // for what is unsent when we end a connection

}  // namespace kondu
