/*
 * Keeps a film's position as arithmetic on the queue's clock: began_ holds while it plays,
 * position_ while it rests. Each change of items or playback ends in update(), which arms or
 * cancels the end timer and passes the state to the view's node, if there is one. When the timer
 * fires, itemEnded() moves on to the next item or rests on the last.
 */
#include "platform/ui/Player.h"

#include "platform/queues/Program.h"
#include "platform/ui/Node.h"
#include "platform/ui/UILog.h"

namespace ui {
namespace {

void showNoFilm(Node& view) {
    for (const char* property : {"film", "began", "position", "loops"}) view.set(property, {});
}

}  // namespace

void setAmbientAudioSession() { ui_log.info("Audio session: ambient, mixing with others"); }

// The first result is kept, a failure too, so a file that could not be read is not tried again.
const Result<Film>& PlayerItem::film() {
    if (!film_) film_ = Film::read(file);
    return *film_;
}

void PlayerItem::loadDuration(std::function<void(const Result<Duration>&)> loaded) {
    // The task holds the item until the handler has run, so the caller may drop it at once.
    // shared_from_this needs an item that a shared_ptr already owns.
    Program::current().mainQueue->async([item = shared_from_this(), loaded = std::move(loaded)] {
        const Result<Film>& film = item->film();
        loaded(film ? Result<Duration>(film->duration()) : film.error());
    });
}

Player::Player() : queue_(Program::current().mainQueue), end_(queue_, [this] { itemEnded(); }) {}

Player::Player(const Path& file) : Player() { insertItem(std::make_shared<PlayerItem>(file)); }

void Player::insertItem(std::shared_ptr<PlayerItem> item) {
    // Only readable items enter the queue; currentTime() and update() rely on this when they use
    // film() unchecked.
    if (!item->film()) return ui_log.error("### Cannot play: %{public}@", item->film().error().text);
    items_.push_back(std::move(item));
    // play() may have come while the queue was empty. Without a new start, the first item would
    // begin as far in as the wait was long.
    if (items_.size() == 1 && began_) began_ = queue_->engine.now();
    update();
    if (ready_) return;
    queue_->async(lifetime_.guard([this] {
        if (!std::exchange(ready_, true) && statusChanged) Task{statusChanged}();
    }));
}

void Player::removeAllItems() {
    items_.clear();
    position_ = {};
    update();
}

void Player::play() {
    // Playing on after a pause at 0.5 s, at clock time 10 s, sets began_ to 9.5 s, so the elapsed
    // time carries on from 0.5 s.
    if (!began_) began_ = queue_->engine.now() - position_;
    update();
}

void Player::pause() {
    // Must come before the reset, because currentTime() reckons from began_.
    position_ = currentTime();
    began_.reset();
    update();
}

Duration Player::currentTime() const {
    if (!began_ || items_.empty()) return position_;
    const Duration played = queue_->engine.now() - *began_, whole = items_.front()->film()->duration();
    return loops_ ? played % whole : std::min(played, whole);
}

void Player::itemEnded() {
    // The last item stays in the queue, so the view keeps its final frame.
    if (items_.size() == 1) {
        pause();
        if (didPlayToEnd) Task{didPlayToEnd}();
        return;
    }
    const std::shared_ptr<PlayerItem> ended = items_.front();
    items_.pop_front();
    began_ = queue_->engine.now();
    update();
    // Called last and through a copy, so the handler may replace itself or drop the player.
    if (const auto changed = currentItemChanged) changed(ended);
}

void Player::update() {
    queue_->assertCurrent();
    if (began_ && !items_.empty() && !loops_)
        end_.armAt(*began_ + items_.front()->film()->duration());
    else
        end_.cancel();

    const auto view = view_.lock();
    if (!view) return;
    if (items_.empty()) return showNoFilm(*view);
    view->set("film", items_.front()->file.native());
    view->set("began", began_ ? Value(toSeconds(began_->time_since_epoch())) : Value());
    view->set("position", began_ ? Value() : Value(toSeconds(position_)));
    view->set("loops", loops_ ? Value(true) : Value());
}

PlayerLooper::PlayerLooper(std::shared_ptr<Player> player, const PlayerItem& templateItem)
    : player_(std::move(player)) {
    player_->removeAllItems();
    // Set before the insertion, whose update() would otherwise arm the end timer.
    player_->loops_ = true;
    player_->insertItem(templateItem.copy());
}

PlayerLooper::~PlayerLooper() {
    player_->loops_ = false;
    player_->removeAllItems();
}

std::shared_ptr<Player> MediaPlayerView::player() const { return node() ? node()->player : nullptr; }

void MediaPlayerView::setPlayer(std::shared_ptr<Player> player) const {
    if (!node()) return;
    // The former player must let go of the node, or its later updates would overwrite the new
    // film.
    if (const auto former = std::exchange(node()->player, player)) former->view_.reset();
    if (!player) return showNoFilm(*node());
    player->view_ = node();
    player->update();
}

void MediaPlayerView::setPlate(const Path& scene, std::string text, int fromFrame) const {
    set("scene", scene.native());
    set("plate", std::move(text));
    set("plateFrom", fromFrame);
}

}  // namespace ui
