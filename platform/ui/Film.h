#pragma once

#include <array>

#include "platform/queues/Time.h"
#include "platform/values/Files.h"

namespace ui {

// Where the corners of something flat are in each frame: x and y of the top left, top right, bottom right and bottom
// left one. In a file it is the list "corners", with one text of eight numbers for each frame.
struct CornerTrack {
    using Corners = std::array<double, 8>;

    static Result<CornerTrack> read(const Path& file);  // a property list
    std::optional<Corners> at(double frame) const;      // beyond the last frame it stays there

    std::vector<Corners> frames;
};

// Drawings that move, turn and fade. It has no sound. The file is a property list: see docs/inside/cards.md.
struct Film {
    struct Pose {
        double frame = 0;
        double x = 0, y = 0, turn = 0, scaleX = 1, scaleY = 1, alpha = 1;
        double pivotX = 0, pivotY = 0;  // the point of the picture around which it is turned and scaled
    };

    struct Layer {
        Pose poseAt(double frame) const;  // eased from one key frame to the next

        std::string picture;  // the path of a drawing beside the film, else a shipped drawing's name
        std::vector<Pose> keyFrames;
        CornerTrack corners;  // if it has any, they place the picture, and the poses only fade it
    };

    static Result<Film> read(const Path& file);

    Duration duration() const { return fromSeconds(frameCount / framesPerSecond); }
    double frameAt(Duration time) const;  // with its fraction; at most the last

    double framesPerSecond = 0;
    int frameCount = 0;
    double width = 0, height = 0;  // in points
    std::vector<Layer> layers;     // from the back
};

}  // namespace ui
