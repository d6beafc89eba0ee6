#pragma once

#include "platform/log/Log.h"
#include "platform/ui/Player.h"

// The films of one page. While pairing is offered the intro plays once and the pair loop for ever; for the batteries
// the status loop does. A film that cannot be loaded is logged, and nothing plays. On the main queue; it stops with its
// end.
class ProductMovie {
public:
    struct Files {
        std::string intro, pairLoop, statusLoop;  // the first two may be empty
    };

    // Without a pair loop it goes straight to the status loop.
    ProductMovie(const Log& log, ui::MediaPlayerView view, const Files& files);
    ~ProductMovie();

    void stop();
    void playStatusLoop();

private:
    enum class Phase { loading, pairing, stopped, status };

    std::shared_ptr<ui::PlayerItem> load(const char* word, const std::string& file);
    void _movieStart();
    void itemEnded(const std::shared_ptr<ui::PlayerItem>& item);

    const Log log_;
    const ui::MediaPlayerView view_;
    const std::shared_ptr<ui::Player> player_ = std::make_shared<ui::Player>();
    std::shared_ptr<ui::PlayerItem> intro_, pairLoop_, statusLoop_;
    int unloaded_ = 0;
    Phase phase_;
    std::optional<ui::PlayerLooper> looper_;
    Lifetime lifetime_;
};
