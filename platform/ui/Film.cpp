/*
 * Reads films and corner tracks from property lists, and works out how they look at any frame,
 * also between two whole ones. Reading does the checking: numbers are finite, key frames strictly
 * ascend, and rate, size and frame count are within bounds. The calculations rely on that and do
 * not check again. To draw a film, frameAt() turns a time into a frame, and poseAt() turns that
 * into a layer's pose.
 */
#include "platform/ui/Film.h"

#include <algorithm>
#include <cmath>

#include "platform/plugins/Resources.h"
#include "platform/ui/Bundle.h"
#include "platform/values/PropertyList.h"
#include "platform/values/Text.h"

namespace ui {
namespace {

using Pose = Film::Pose;

constexpr std::size_t filmFileSizeMax = 1 << 20;
constexpr double filmSideMax = 2048;

// Serves both the reader and poseAt(), so a number added here is read from files and blended as
// well.
constexpr std::pair<std::string_view, double Pose::*> poseNumbers[] = {
    {"frame", &Pose::frame}, {"x", &Pose::x},           {"y", &Pose::y},
    {"turn", &Pose::turn},   {"scaleX", &Pose::scaleX}, {"scaleY", &Pose::scaleY},
    {"alpha", &Pose::alpha}, {"pivotX", &Pose::pivotX}, {"pivotY", &Pose::pivotY},
};

Result<Dictionary> readFilmFile(const Path& file) {
    Result<Dictionary> list = plist::readDictionary(TRY(readFile(file, filmFileSizeMax)));
    if (!list) return resourceError(file, list.error().text);
    return list;
}

std::vector<std::string> wordsOf(const std::string& text) {
    std::vector<std::string> words = split(text, ' ');
    // Repeated spaces leave empty words behind.
    std::erase(words, "");
    return words;
}

std::optional<double> finiteNumber(std::string_view text) {
    const auto number = parseNumber<double>(text);
    // A NaN would slip through the order check of the key frames, since it compares false with
    // everything.
    return number && std::isfinite(*number) ? number : std::nullopt;
}

Result<CornerTrack> readCorners(const Path& file, const Dictionary& owner) {
    CornerTrack track;
    for (const std::string& line : textsIn(owner.at("corners"))) {
        const std::vector<std::string> words = wordsOf(line);
        CornerTrack::Corners& corners = track.frames.emplace_back();
        // The count comes first, because the transform below writes one number for each word into
        // an array of fixed size.
        if (words.size() != corners.size() ||
            !std::ranges::all_of(words, [](auto& word) { return !!finiteNumber(word); }))
            return resourceError(file, "\"" + line + "\" are not eight numbers");
        std::ranges::transform(words, corners.begin(), [](auto& word) { return *finiteNumber(word); });
    }
    return track;
}

Result<Film::Layer> readFilmLayer(const Path& file, const Dictionary& said) {
    const std::string picture = said.get("picture", "");
    if (picture.empty()) return resourceError(file, "a layer has no \"picture\"");
    // Without such a drawing beside the film, the picture keeps the name it was given.
    Film::Layer layer{.picture = findResource(file.parent_path(), picture + ".svg").value_or(picture),
                      .corners = TRY(readCorners(file, said))};
    // Declared outside the loop, so each key frame starts from the one before: after "frame=0
    // x=5", the line "frame=10 y=3" still has x at 5.
    Pose pose;
    for (const std::string& line : textsIn(said.at("keyFrames"))) {
        for (const std::string& word : wordsOf(line)) {
            const std::vector<std::string> sides = split(word, '=');
            const auto* known = std::ranges::find_if(poseNumbers, [&](auto& row) { return row.first == sides[0]; });
            const auto number = sides.size() == 2 ? finiteNumber(sides[1]) : std::nullopt;
            if (known == std::end(poseNumbers) || !number)
                return resourceError(file, "a key frame has \"" + word + '"');
            pose.*known->second = *number;
        }
        // A later line that names no frame inherits the last one and is refused here too. Strict
        // order keeps poseAt() from dividing by zero.
        if (!layer.keyFrames.empty() && pose.frame <= layer.keyFrames.back().frame)
            return resourceError(file, "\"" + line + "\" is out of order");
        layer.keyFrames.push_back(pose);
    }
    return layer;
}

}  // namespace

Result<CornerTrack> CornerTrack::read(const Path& file) {
    CornerTrack track = TRY(readCorners(file, TRY(readFilmFile(file))));
    // A layer of a film may do without corners, but a track of its own may not.
    if (track.frames.empty()) return resourceError(file, "it has no \"corners\"");
    return track;
}

std::optional<CornerTrack::Corners> CornerTrack::at(double frame) const {
    if (frames.empty()) return {};
    // Frames outside the track hold its first or last corners. With three frames, 1.25 lies a
    // quarter of the way from frame 1 to frame 2, and 9 becomes 2, where both neighbours are the
    // same.
    const double within = std::clamp(frame, 0.0, static_cast<double>(frames.size() - 1));
    const Corners &from = frames[static_cast<std::size_t>(within)],
                  &to = frames[static_cast<std::size_t>(std::ceil(within))];
    Corners between;
    std::ranges::transform(from, to, between.begin(),
                           [&](double a, double b) { return std::lerp(a, b, within - std::floor(within)); });
    return between;
}

Pose Film::Layer::poseAt(double frame) const {
    if (keyFrames.empty()) return {};
    // The first key frame after `frame`. Before the first key frame its pose holds, and from the
    // last one on, the last pose.
    const auto next = std::ranges::upper_bound(keyFrames, frame, {}, &Pose::frame);
    if (next == keyFrames.begin()) return *next;
    Pose pose = *std::prev(next);
    if (next == keyFrames.end()) return pose;
    // Eases in and out between the two key frames: a quarter of the way gives 0.0625 * 2.5 =
    // 0.15625, so an x going from 0 to 10 stands at 1.5625.
    const double part = (frame - pose.frame) / (next->frame - pose.frame), eased = part * part * (3 - 2 * part);
    for (const auto& [name, number] : poseNumbers) pose.*number = std::lerp(pose.*number, (*next).*number, eased);
    return pose;
}

Result<Film> Film::read(const Path& file) {
    const Dictionary said = TRY(readFilmFile(file));
    Film film{said.get("framesPerSecond", 0.0), said.get("frames", 0), said.get("width", 0.0), said.get("height", 0.0)};
    // Written as a negated range so that NaN fails too, as with the sides below.
    if (!(film.framesPerSecond >= 1 && film.framesPerSecond <= 120) || film.frameCount < 1)
        return resourceError(file, "it needs \"frames\", and \"framesPerSecond\" from 1 to 120");
    for (const double side : {film.width, film.height})
        if (!(side >= 1 && side <= filmSideMax)) return resourceError(file, "it needs a \"width\" and a \"height\"");
    // An entry that is no dictionary becomes an empty one, and is then refused for having no
    // picture.
    for (const Value& layer : said.get("layers", Array()))
        film.layers.push_back(TRY(readFilmLayer(file, layer.to<Dictionary>().value_or(Dictionary()))));
    return film;
}

double Film::frameAt(Duration time) const {
    // The film stops on its last frame: with 60 frames at 30 a second, 1.5 s gives 45, and 5 s
    // gives 59. The range is valid because read() demands at least one frame.
    return std::clamp(toSeconds(time) * framesPerSecond, 0.0, frameCount - 1.0);
}

}  // namespace ui
