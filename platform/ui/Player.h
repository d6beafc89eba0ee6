#pragma once

#include <deque>

#include "platform/queues/Lifetime.h"
#include "platform/queues/Timer.h"
#include "platform/ui/Film.h"
#include "platform/ui/View.h"

// Playing films. All of it belongs to the main queue, and no handler is called inside a call.
namespace ui {

// Films have no sound, so this is only noted.
void setAmbientAudioSession();

// One film in a player's queue.
class PlayerItem : public std::enable_shared_from_this<PlayerItem> {
public:
    explicit PlayerItem(Path file) : file(std::move(file)) {}

    void loadDuration(std::function<void(const Result<Duration>&)> loaded);  // guard it: it always comes
    const Result<Film>& film();                                              // reads the file, if that is still to do
    std::shared_ptr<PlayerItem> copy() const { return std::make_shared<PlayerItem>(*this); }

    const Path file;

private:
    std::optional<Result<Film>> film_;
};

// Plays its items one after the other, each from its start, and rests on the last frame of the last. Only an item's end
// is a timer: the renderer is told the file and when it began.
class Player {
public:
    Player();
    explicit Player(const Path& file);  // with one item

    void insertItem(std::shared_ptr<PlayerItem> item);  // at the end; one that cannot be read is logged and left out
    void removeAllItems();
    std::shared_ptr<PlayerItem> currentItem() const { return items_.empty() ? nullptr : items_.front(); }

    void play();
    void pause();
    bool isPlaying() const { return began_.has_value(); }
    bool isReady() const { return ready_; }
    Duration currentTime() const;  // in the current item

    Task statusChanged;  // it has become ready: soon after its first item
    std::function<void(std::shared_ptr<PlayerItem> ended)> currentItemChanged;  // the next one has begun
    Task didPlayToEnd;                                                          // of the last item

private:
    friend class MediaPlayerView;
    friend class PlayerLooper;

    void itemEnded();
    void update();

    const std::shared_ptr<Queue> queue_;
    std::deque<std::shared_ptr<PlayerItem>> items_;
    std::optional<Instant> began_;  // while it plays: when the current item was at its start
    Duration position_{};           // while it does not
    bool ready_ = false, loops_ = false;
    std::weak_ptr<Node> view_;
    Timer end_;
    Lifetime lifetime_;
};

// While it lives, the player repeats this item in place of all that it had. That needs no timer.
class PlayerLooper {
public:
    PlayerLooper(std::shared_ptr<Player> player, const PlayerItem& templateItem);
    PlayerLooper(const PlayerLooper&) = delete;
    ~PlayerLooper();

private:
    const std::shared_ptr<Player> player_;
};

// An element of the kind "film". It keeps its player alive, and its room also while there is nothing to show.
class MediaPlayerView : public View {
public:
    using View::View;

    std::shared_ptr<Player> player() const;
    void setPlayer(std::shared_ptr<Player> player) const;

    // A line of text that moves with the film: from that frame on it lies between the corners that the scene file, a
    // CornerTrack, gives. It is dark, for a light ground.
    void setPlate(const Path& scene, std::string text, int fromFrame) const;
};

}  // namespace ui
