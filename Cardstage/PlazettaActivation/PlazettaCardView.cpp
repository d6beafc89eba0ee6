#include "Cardstage/PlazettaActivation/PlazettaCardView.h"

#include "platform/log/Log.h"
#include "platform/plugins/Resources.h"
#include "platform/queues/Program.h"

namespace {

constexpr Log cardViewLog{"PlazettaCardView"};
constexpr int firstFrameWithName = 49;

}  // namespace

PlazettaCardView::PlazettaCardView(ui::MediaPlayerView view)
    : view_(std::move(view)), notice_(Program::current().mainQueue, [this] { notifyObservers(); }) {}

void PlazettaCardView::setVideoURL(const Path& movie, const Path& scene) {
    notice_.cancel();
    scene_.reset();
    videoFrameCount_ = 0;
    videoPlayer_ = std::make_shared<ui::Player>(movie);
    view_.setPlayer(videoPlayer_);
    const auto item = videoPlayer_->currentItem();
    if (!item) return;
    const ui::Film& film = *item->film();
    videoSizePoints_ = {film.width, film.height};
    videoFrameRate_ = film.framesPerSecond;

    const Result<ui::CornerTrack> track = ui::CornerTrack::read(scene);
    if (!track) return cardViewLog.fault("### Failed to load scene %@: %@", scene, track.error());
    if (std::ssize(track->frames) != film.frameCount)
        cardViewLog.warning("Model animation is %.3fs long (compared to %.3fs for the video)",
                            static_cast<double>(track->frames.size()) / videoFrameRate_, toSeconds(film.duration()));
    scene_ = scene;
    videoFrameCount_ = film.frameCount;
}

void PlazettaCardView::setModelContents(std::string name) const {
    if (scene_) view_.setPlate(*scene_, std::move(name), firstFrameWithName);
}

void PlazettaCardView::setPaused(bool paused) {
    paused_ = paused;
    if (!videoPlayer_) return;
    if (paused)
        videoPlayer_->pause();
    else
        videoPlayer_->play();
    awaitNextNotice();
}

void PlazettaCardView::addAnimationObserver(std::weak_ptr<AnimationObserver> observer) {
    if (const auto known = observer.lock()) removeAnimationObserver(*known);
    animationObservers_.push_back(std::move(observer));
}

void PlazettaCardView::removeAnimationObserver(const AnimationObserver& observer) {
    std::erase_if(animationObservers_,
                  [&](const auto& each) { return each.expired() || each.lock().get() == &observer; });
}

int PlazettaCardView::nextNoticeFrame() const {
    const int lastFrame = std::max(videoFrameCount_ - 1, 0);
    return didNotifyFirstFrameRendered_ ? lastFrame : std::min(1, lastFrame);
}

void PlazettaCardView::awaitNextNotice() {
    if (paused_ || didNotifyLastFrameRendered_) return notice_.cancel();
    const int frame = nextNoticeFrame();
    const Duration due = frame == 0 ? Duration() : fromSeconds(frame / videoFrameRate_);
    notice_.arm(std::max(Duration(), due - videoPlayer_->currentTime()));
}

void PlazettaCardView::notifyObservers() {
    const int frame = nextNoticeFrame();
    const bool starts = frame > 0 && !didNotifyFirstFrameRendered_;
    (starts ? didNotifyFirstFrameRendered_ : didNotifyLastFrameRendered_) = true;
    cardViewLog.warning(starts ? "%s first frame rendered" : "%s last frame rendered", __func__);
    logPrint(cardViewLog, logLevel::verbose, "%s _videoCurrentFrame:%d, videoLastFrame:%d", __func__, frame,
             videoFrameCount_ - 1);
    awaitNextNotice();

    // An observer may destroy this view.
    for (const auto& each : std::vector(animationObservers_))
        if (const auto observer = each.lock())
            starts ? observer->animationDidStart() : observer->animationDidComplete();
}

Path PlazettaResource(std::string_view name) { return resourcesFolder() / "films" / name; }
