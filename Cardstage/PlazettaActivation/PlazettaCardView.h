#pragma once

#include "platform/plinthos/Display.h"
#include "platform/ui/Player.h"

struct AnimationObserver {
    virtual ~AnimationObserver() = default;

    virtual void animationDidStart() = 0;
    virtual void animationDidComplete() = 0;
};

// Plays the film in which the payment card turns and comes to rest, with the holder's name on it from frame 49 on. In
// its life it tells of at most one start and one end, never inside a call. On the main queue.
class PlazettaCardView {
public:
    explicit PlazettaCardView(ui::MediaPlayerView view);

    // The scene says where the name lies in each frame. Without either file the end is told as soon as it plays.
    void setVideoURL(const Path& movie, const Path& scene);
    void setModelContents(std::string name) const;  // after setVideoURL()
    void setPaused(bool paused);
    bool isPaused() const { return paused_; }
    screen::Size videoSizePoints() const { return videoSizePoints_; }

    void addAnimationObserver(std::weak_ptr<AnimationObserver> observer);
    void removeAnimationObserver(const AnimationObserver& observer);

private:
    int nextNoticeFrame() const;
    void awaitNextNotice();
    void notifyObservers();

    const ui::MediaPlayerView view_;
    std::vector<std::weak_ptr<AnimationObserver>> animationObservers_;
    std::shared_ptr<ui::Player> videoPlayer_;
    std::optional<Path> scene_;
    screen::Size videoSizePoints_;
    double videoFrameRate_ = 0;
    int videoFrameCount_ = 0;  // 0: there is nothing to wait for
    bool paused_ = false, didNotifyFirstFrameRendered_ = false, didNotifyLastFrameRendered_ = false;
    Timer notice_;
};

// A file of the card's films.
Path PlazettaResource(std::string_view name);
