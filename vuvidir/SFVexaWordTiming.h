#pragma once

#include "platform/queues/Timer.h"
#include "platform/values/Error.h"

// When the voice assistant speaks one word of a text.
struct SFVexaWordTimingInfo {
    double timeOffset = 0;              // seconds from the start
    std::size_t start = 0, length = 0;  // in characters

    // Nothing when an entry is malformed, or comes earlier than the one before it.
    static std::optional<std::vector<SFVexaWordTimingInfo>> timingInfoArrayWithSerializableArray(const Array& array);
    // For a text that is spoken at an even pace.
    static Array serializableArrayForText(std::string_view text, Duration perWord);
};

// Follows a spoken text word by word. All times count from `startTime`, so a late word delays no other. Set the fields,
// then activate it. Lives on the main queue; the handler never runs inside a call, and may destroy the player.
class SFVexaWordTimingPlayer {
public:
    static constexpr std::uint32_t flagWordsDone = 4;

    // The last call has flagWordsDone and the whole text, or the error of a word that lies outside the text.
    using WordHandler = std::function<void(const std::string& textSoFar, const std::string& word, std::uint32_t flags,
                                           const Error& error)>;

    SFVexaWordTimingPlayer();

    std::uint32_t flags = 0;  // the handler gets them back
    Instant startTime;
    std::string speechText;
    std::vector<SFVexaWordTimingInfo> wordTimings;
    WordHandler wordHandler;

    void activate();
    void invalidate() { timer_.cancel(); }

private:
    void armForNextWord();
    void playWord();

    std::size_t next_ = 0;
    Timer timer_;
};
