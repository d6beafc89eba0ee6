#pragma once

#include <list>

#include "platform/plinthos/ViewerProtocol.h"
#include "platform/queues/Lifetime.h"

class Compositor;
class Program;

using Done = kondu::Reply<Error>;

// One layer of the screen, for as long as this object lives. It begins unseen.
class Layer {
public:
    // Gets what a finger could do, and answers when the effects are on the screen. It may destroy the layer.
    using Input = std::function<void(const screen::Action&, Done)>;

    Layer(Compositor& compositor, screen::LayerKind kind, std::string name, std::string owner, Input input);
    Layer(const Layer&) = delete;
    ~Layer();

    // A guest's. After an error the layer is of no more use.
    Result<void> update(const screen::Update& update);
    // The home process's own: the scene becomes this page.
    void showPage(screen::Element page);
    void change(screen::ElementId element, std::string property, Value value);

    void setSeen(bool seen);
    void changeInfo(const std::function<void(screen::LayerInfo&)>& change);

private:
    friend class Compositor;

    Compositor& compositor_;
    const Input input_;
    screen::LayerInfo info_;
    screen::Scene scene_;
    std::size_t guestSize_ = 0;
    bool seen_ = false;
};

// Puts the layers in order, tells the viewers of each change at once, and hands their input to the layers.
class Compositor {
public:
    // `changed` hears whether there is a page to see.
    explicit Compositor(std::function<void(bool showsPages)> changed);

    void setScreenOn(bool on);
    Subscription addViewer(std::shared_ptr<plinthos::ScreenObserver> viewer);
    void act(screen::LayerNumber number, const screen::Action& action, Done done);

private:
    friend class Layer;

    void publish(const Layer* updated = nullptr, const screen::Update& update = {});
    void dropWhatIsCovered();

    Program& program_;
    const std::function<void(bool)> changed_;
    std::vector<Layer*> layers_;  // from the bottom up
    screen::LayerNumber lastNumber_ = 0;
    bool screenOn_ = true;
    screen::Screen published_;
    std::optional<std::pair<screen::LayerNumber, screen::Action>> drag_;  // the last, while the finger is down
    std::list<std::shared_ptr<plinthos::ScreenObserver>> viewers_;
    Lifetime lifetime_;
};
