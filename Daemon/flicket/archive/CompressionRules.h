#pragma once

#include <cstdint>
#include <mutex>

inline constexpr std::size_t codecBlockSize = 128 << 10;

// Decides from the chunks that were sent whether the next block is compressed: only while the present file shrinks,
// and while compressing keeps pace with the network. For any thread.
class CompressionRules {
public:
    struct SentChunk {
        std::size_t blockSize, payloadSize;
        bool compressed;
        double compressionSeconds, sendSeconds;
    };

    explicit CompressionRules(int codecThreads) : codecThreads_(codecThreads) {}

    bool shouldCompress() const;
    void chunkSent(const SentChunk& chunk);
    void fileComplete();

private:
    void processNetworkStatistics(double sendSeconds);
    void processCompressibilityStatistics();
    void restartNetworkWindow();
    double compressionRatio() const;

    const int codecThreads_;
    mutable std::mutex mutex_;
    bool compressible_ = true, keepingUpWithNetwork_ = true;

    // Of the network's window.
    std::int64_t numBlocksProcessed_ = 0, totalBytesSent_ = 0;
    double totalNetworkDelay_ = 0;

    // Of the compressed chunks since the last file that did not shrink; the time is that of all.
    std::int64_t numBlocksCompressed_ = 0, totalBytesProcessed_ = 0, totalCompressedOutput_ = 0;
    double totalCompressionTime_ = 0, lastCompressionRatio_ = 0;
};
