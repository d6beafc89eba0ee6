/*
 * Holds the stack of layers and sends viewers the difference between it and what they were last
 * shown. A Layer enters the stack when constructed and leaves it when destroyed; its scene may
 * change unseen, and publish runs only when something visible changes. published_ is the viewers'
 * picture: new viewers start from it, and actions are checked against it before they go to a
 * layer's input.
 */
#include "plinthos/Compositor.h"

#include <algorithm>

#include "platform/queues/Program.h"
#include "plinthos/DataSize.h"
#include "plinthos/Reach.h"
#include "plinthos/SecureText.h"

namespace {
// 10 << 20 is 10,485,760 bytes, summed over all layers, seen or not.
constexpr std::size_t allScenesSizeMax = 10 << 20;  // so that the whole screen fits one message
}

Layer::Layer(Compositor& compositor, screen::LayerKind kind, std::string name, std::string owner, Input input)
    : compositor_(compositor),
      input_(std::move(input)),
      info_{++compositor.lastNumber_, kind, std::move(name), std::move(owner)} {
    std::vector<Layer*>& layers = compositor_.layers_;
    // upper_bound keeps the stack sorted by kind and puts a newcomer after its equals: with kinds
    // 1, 1 and 2, a new 1 lands at index 2.
    layers.insert(std::ranges::upper_bound(layers, kind, {}, [](const Layer* layer) { return layer->info_.kind; }),
                  this);
}

Layer::~Layer() {
    // Must come before publish, which walks this list and would still show the layer.
    std::erase(compositor_.layers_, this);
    if (seen_) compositor_.publish();
}

Result<void> Layer::update(const screen::Update& update) {
    TRY(sizeOfUpdate(update));
    scene_.apply(update);
    // A lambda, so that an error returned early by TRY and a total that is too large both reach
    // the same clean-up below.
    const auto measure = [this]() -> Result<void> {
        guestSize_ = TRY(sizeOfPages(scene_.pages));
        std::size_t total = 0;
        for (const Layer* layer : compositor_.layers_) total += layer->guestSize_;
        return total > allScenesSizeMax ? tooMuch("the screen holds too much") : Error();
    };
    if (const Error error = measure().error()) {
        // The update has already been applied and cannot be taken back, so the whole scene is
        // emptied. App and Card both end themselves on this error.
        scene_ = {};
        guestSize_ = 0;
        return error;
    }
    if (seen_) compositor_.publish(this, update);
    return {};
}

void Layer::showPage(screen::Element page) {
    const screen::Update update{{page}, std::vector{page.id}};
    scene_.apply(update);
    if (seen_) compositor_.publish(this, update);
}

void Layer::change(screen::ElementId element, std::string property, Value value) {
    const screen::Update update{.changes = {{element, std::move(property), std::move(value)}}};
    scene_.apply(update);
    if (seen_) compositor_.publish(this, update);
}

void Layer::setSeen(bool seen) {
    if (std::exchange(seen_, seen) != seen) compositor_.publish();
}

void Layer::changeInfo(const std::function<void(screen::LayerInfo&)>& change) {
    const screen::LayerInfo before = info_;
    change(info_);
    if (seen_ && info_ != before) compositor_.publish();
}

Compositor::Compositor(std::function<void(bool)> changed)
    : program_(Program::current()), changed_(std::move(changed)) {}

void Compositor::setScreenOn(bool on) {
    if (std::exchange(screenOn_, on) != on) publish();
}

Subscription Compositor::addViewer(std::shared_ptr<plinthos::ScreenObserver> viewer) {
    // Built from published_ rather than from the layers, so the viewer starts with the same
    // picture as the others and the next change fits it. Its text has already been through
    // withoutSecureText.
    screen::ScreenChange whole;
    for (const screen::Layer& layer : published_.layers) {
        whole.layers.push_back(layer.info);
        whole.updates.push_back({layer.info.number, {layer.scene.pages}});
    }
    viewer->screenChanged(std::move(whole));
    const auto added = viewers_.insert(viewers_.end(), std::move(viewer));
    return Subscription(lifetime_.guard([this, added] { viewers_.erase(added); }));
}

void Compositor::act(screen::LayerNumber number, const screen::Action& action, Done done) {
    if (const Error error = checkReach(published_, number, action).error()) return done(error);
    if (action.kind == screen::Action::Kind::drag) drag_ = {number, action};
    if (action.kind == screen::Action::Kind::drop) drag_.reset();
    const Layer* layer = *std::ranges::find(layers_, number, [](const Layer* each) { return each->info_.number; });
    // Copied because the handler may destroy the layer, and its own function object with it, while
    // it runs.
    const Layer::Input input = layer->input_;
    input(action, std::move(done));
}

void Compositor::publish(const Layer* updated, const screen::Update& update) {
    if (program_.ended()) return;
    screen::ScreenChange change;
    for (const Layer* layer : layers_) {
        // With the screen off no layer is listed, so viewers are sent an empty stack.
        if (!layer->seen_ || !screenOn_) continue;
        const screen::LayerNumber number = layer->info_.number;
        change.layers.push_back(layer->info_);
        // A layer that viewers don't have yet is sent whole, the updated one sends just its
        // update, and the rest are only listed. If 1 and 2 are published and 3 becomes seen, the
        // change lists all three and carries pages for 3 alone.
        if (!published_.find(number))
            change.updates.push_back({number, withoutSecureText({layer->scene_.pages}, layer->scene_)});
        else if (layer == updated)
            change.updates.push_back({number, withoutSecureText(update, layer->scene_)});
    }
    // Nothing was shown and nothing is now, so viewers need no message.
    if (change.layers.empty() && published_.layers.empty()) return;

    published_.apply(change);
    for (const auto& viewer : viewers_) viewer->screenChanged(change);
    // Tells whether any published layer has a page to show.
    changed_(std::ranges::any_of(published_.layers, [](const screen::Layer& layer) { return layer.scene.top(); }));
    dropWhatIsCovered();
}

// What comes over a page takes the finger that drags it: nobody might let go of it any more.
void Compositor::dropWhatIsCovered() {
    if (!drag_ || !checkReach(published_, drag_->first, drag_->second).error()) return;
    // Cleared before the drop is queued, so another publish in between doesn't queue a second one.
    const auto drag = *std::exchange(drag_, std::nullopt);
    // Queued, since publish may be running inside a layer's update or destructor, where calling an
    // input would reenter it.
    program_.mainQueue->async(lifetime_.guard([this, drag] {
        act(drag.first, {screen::Action::Kind::drop, drag.second.element}, [](const Error&) {});
    }));
}
