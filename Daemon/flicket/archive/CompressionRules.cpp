/*
 * Keeps running totals of the chunks that were sent and derives two flags from them, both of which
 * must hold for the next block to be compressed. One tells whether the present file shrinks, and
 * fileComplete() sets it again; the other tells whether compressing keeps up with the network, and
 * outlives the file. chunkSent() does all the judging, under the lock that the private methods
 * rely on but do not take.
 */
#include "Daemon/flicket/archive/CompressionRules.h"

#include "vuvidir/Logs.h"

namespace {

constexpr double slowSendSeconds = 1;
constexpr std::int64_t windowBlocksMin = 21, windowBlocksMax = 500;
// Turning off takes more than twice the raw time, turning on just less than the raw time, so that
// the flag does not flip at every small change.
constexpr double slownessTolerated = 2;
constexpr double worthwhileRatio = 0.8;
constexpr std::int64_t blocksTried = 10;

}  // namespace

bool CompressionRules::shouldCompress() const {
    std::lock_guard lock(mutex_);
    return compressible_ && keepingUpWithNetwork_;
}

void CompressionRules::chunkSent(const SentChunk& chunk) {
    std::lock_guard lock(mutex_);
    totalNetworkDelay_ += chunk.sendSeconds;
    totalBytesSent_ += chunk.payloadSize;
    ++numBlocksProcessed_;
    if (chunk.compressed) {
        totalBytesProcessed_ += chunk.blockSize;
        totalCompressedOutput_ += chunk.payloadSize;
        totalCompressionTime_ += chunk.compressionSeconds / codecThreads_;  // they compress side by side
        ++numBlocksCompressed_;
    }
    // While the file counts as one that does not shrink, nothing is judged; only the totals grow.
    if (!compressible_) return;
    processNetworkStatistics(chunk.sendSeconds);
    processCompressibilityStatistics();
}

void CompressionRules::fileComplete() {
    std::lock_guard lock(mutex_);
    // After a file that did shrink, the totals run on into the next one.
    if (compressible_) return;
    compressible_ = true;
    totalCompressedOutput_ = totalBytesProcessed_ = numBlocksCompressed_ = numBlocksProcessed_ = 0;
}

void CompressionRules::processNetworkStatistics(double sendSeconds) {
    // One block this slow is reason enough; it does not wait for the window to fill.
    if (sendSeconds > slowSendSeconds && !keepingUpWithNetwork_) {
        flicket_log.notice("Turning compression back on since it took %f seconds to send a block", sendSeconds);
        keepingUpWithNetwork_ = true;
        return restartNetworkWindow();
    }
    if (numBlocksProcessed_ < windowBlocksMin) return;

    const bool measured = totalBytesProcessed_ > 0;
    const double ratio = compressionRatio();
    // Both times are for one full block at the speed measured in this window, whatever sizes were
    // sent.
    const double rawSeconds = codecBlockSize * totalNetworkDelay_ / totalBytesSent_;
    const double compressedSeconds =
        measured ? totalCompressionTime_ * codecBlockSize / totalBytesProcessed_ + ratio * rawSeconds : 0;

    // With 0.010 s raw, a ratio of 0.5 and 0.016 s of compressing, a block takes 0.016 + 0.5 *
    // 0.010 = 0.021 s, which is over 0.020 s, so compression goes off.
    if (measured && keepingUpWithNetwork_ && compressedSeconds > slownessTolerated * rawSeconds) {
        flicket_log.notice(
            "Not keeping up with network so turning compression off. Compressed send time: %f, uncompressed send "
            "time: %f",
            compressedSeconds, rawSeconds);
        keepingUpWithNetwork_ = false;
    } else if (measured && !keepingUpWithNetwork_ && rawSeconds > compressedSeconds) {
        flicket_log.notice("Turning compression back on. Compressed send time: %f, uncompressed send time: %f",
                           compressedSeconds, rawSeconds);
        keepingUpWithNetwork_ = true;
    } else if (numBlocksProcessed_ <= windowBlocksMax) {
        return;
    }
    lastCompressionRatio_ = ratio;
    restartNetworkWindow();
}

void CompressionRules::processCompressibilityStatistics() {
    // The 11th compressed block is the first that can settle it.
    if (numBlocksCompressed_ <= blocksTried || compressionRatio() <= worthwhileRatio) return;
    compressible_ = false;
    flicket_log.info("Compression ratio is %f, so turning compression off, at least until the next file",
                     compressionRatio());
}

void CompressionRules::restartNetworkWindow() {
    // The totals of the compressed chunks stay, as they are what the raw time is compared with
    // while compression is off.
    numBlocksProcessed_ = totalBytesSent_ = 0;
    totalNetworkDelay_ = 0;
}

double CompressionRules::compressionRatio() const {
    // Nothing has been compressed since the last reset, so there is nothing to divide by.
    if (totalBytesProcessed_ == 0) return lastCompressionRatio_;
    return static_cast<double>(totalCompressedOutput_) / totalBytesProcessed_;
}
