#include "vuvidir/SFVexaWordTiming.h"

#include <algorithm>
#include <cmath>

#include "platform/values/Text.h"
#include "vuvidir/Errors.h"
#include "vuvidir/Queues.h"

namespace {

constexpr std::string_view wordTimeKey = "time", wordStartKey = "start", wordLengthKey = "length";

}  // namespace

std::optional<std::vector<SFVexaWordTimingInfo>> SFVexaWordTimingInfo::timingInfoArrayWithSerializableArray(
    const Array& array) {
    std::vector<SFVexaWordTimingInfo> timings;
    for (const Value& entry : array) {
        const Dictionary* fields = entry.as<Dictionary>();
        if (!fields) return {};
        const auto time = fields->at(wordTimeKey).to<double>();
        const auto start = fields->at(wordStartKey).to<std::uint32_t>();
        const auto length = fields->at(wordLengthKey).to<std::uint32_t>();
        if (!time || !start || !length || !std::isfinite(*time)) return {};
        if (*time < (timings.empty() ? 0 : timings.back().timeOffset)) return {};
        timings.push_back({*time, *start, *length});
    }
    return timings;
}

Array SFVexaWordTimingInfo::serializableArrayForText(std::string_view text, Duration perWord) {
    const std::u32string characters = toCodePoints(text);
    Array timings;
    for (std::size_t start = characters.find_first_not_of(U' '); start != characters.npos;) {
        const std::size_t end = std::min(characters.find(U' ', start), characters.size());
        Dictionary word;
        word[wordTimeKey] = toSeconds(perWord * std::ssize(timings));
        word[wordStartKey] = start;
        word[wordLengthKey] = end - start;
        timings.push_back(std::move(word));
        start = characters.find_first_not_of(U' ', end);
    }
    return timings;
}

SFVexaWordTimingPlayer::SFVexaWordTimingPlayer() : timer_(SFMainQueue(), [this] { playWord(); }) {}

void SFVexaWordTimingPlayer::activate() {
    next_ = 0;
    armForNextWord();
}

void SFVexaWordTimingPlayer::armForNextWord() {
    timer_.armAt(later(startTime, fromSeconds(next_ < wordTimings.size() ? wordTimings[next_].timeOffset : 0)));
}

void SFVexaWordTimingPlayer::playWord() {
    const WordHandler handler = wordHandler;
    if (!handler) return;
    const std::u32string text = toCodePoints(speechText);
    const SFVexaWordTimingInfo timing = next_ < wordTimings.size() ? wordTimings[next_++] : SFVexaWordTimingInfo();
    if (timing.start > text.size() || timing.length > text.size() - timing.start)
        return handler({}, {}, flags, SFStatusError(kSFStatusMalformed));

    const std::string word = toUtf8(text.substr(timing.start, timing.length));
    if (next_ == wordTimings.size()) return handler(toUtf8(text), word, flags | flagWordsDone, {});
    armForNextWord();
    handler(toUtf8(text.substr(0, timing.start + timing.length)), word, flags, {});
}
