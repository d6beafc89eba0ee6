/*
 * Loads the films of a page and starts them once all have loaded and the player is ready. Each
 * finished load, the player's change of status and playStatusLoop() end in _movieStart, which
 * judges by the phase and the count of open loads what is due, and so may be called at any time.
 */
#include "Cardstage/ProximityPairing/ProductMovie.h"

#include "vuvidir/Errors.h"

ProductMovie::ProductMovie(const Log& log, ui::MediaPlayerView view, const Files& files)
    : log_(log), view_(std::move(view)), phase_(files.pairLoop.empty() ? Phase::status : Phase::loading) {
    ui::setAmbientAudioSession();
    log_.info("Player create");
    player_->currentItemChanged = [this](const auto& ended) { itemEnded(ended); };
    player_->statusChanged = [this] {
        log_.warning("Player ready");
        _movieStart();
    };
    view_.setPlayer(player_);

    if (!files.intro.empty()) intro_ = load("intro", files.intro);
    if (!files.pairLoop.empty()) pairLoop_ = load("pair loop", files.pairLoop);
    // If both loops are the same file they share one item, which is loaded and counted once.
    statusLoop_ = pairLoop_ && files.statusLoop == files.pairLoop ? pairLoop_ : load("status loop", files.statusLoop);
}

ProductMovie::~ProductMovie() {
    log_.info("Movie stop");
    player_->pause();
    view_.setPlayer(nullptr);
}

std::shared_ptr<ui::PlayerItem> ProductMovie::load(const char* word, const std::string& file) {
    log_.info("Movie %{public}s load", word);
    // The count rises before the file is looked at. An empty name or a failed load never lowers it
    // again, and that is what keeps everything from playing.
    ++unloaded_;
    if (file.empty()) {
        log_.fault("### Setup movie failed: %{public}@", SFStatusError(kSFStatusNotFound));
        return nullptr;
    }
    const auto item = std::make_shared<ui::PlayerItem>(file);
    item->loadDuration(lifetime_.guard([this, word](const Result<Duration>& duration) {
        if (!duration) return log_.fault("### Movie %{public}s load failed: %{public}@", word, duration.error());
        log_.info("Movie %{public}s loaded (%.3fs duration)", word, toSeconds(*duration));
        --unloaded_;
        _movieStart();
    }));
    return item;
}

void ProductMovie::_movieStart() {
    if (unloaded_ > 0 || phase_ == Phase::stopped) return;
    if (phase_ == Phase::loading) {
        log_.info("Movie loops add");
        // The phase moves on before the queue is filled, so that a later call does not fill it
        // twice.
        phase_ = Phase::pairing;
        // Two of the loop take turns, so that one always waits behind what is playing.
        for (const auto& item : {intro_, pairLoop_, pairLoop_->copy()})
            if (item) player_->insertItem(item);
    }
    // The status loop cannot be null here, since an empty name would have kept the count above 0.
    if (phase_ == Phase::status && !looper_) looper_.emplace(player_, *statusLoop_);
    if (player_->isPlaying() || !player_->isReady()) return;
    log_.info("Movie play");
    player_->play();
}

void ProductMovie::itemEnded(const std::shared_ptr<ui::PlayerItem>& item) {
    // The intro is dropped, and a loop goes back to the end of the queue: after A ends, A and its
    // copy B stand as B, A.
    if (item != intro_) player_->insertItem(item);
}

void ProductMovie::stop() {
    phase_ = Phase::stopped;
    player_->pause();
    player_->removeAllItems();
}

void ProductMovie::playStatusLoop() {
    // While films are still loading this only notes the phase, and the last load then starts the
    // status loop.
    phase_ = Phase::status;
    _movieStart();
}
