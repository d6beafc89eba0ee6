/*
 * Keeps a viewer's copy of the layers current and works out which of them input can reach.
 */
#include "platform/plinthos/Screen.h"

#include <algorithm>

namespace screen {

void Screen::apply(const ScreenChange& change) {
    const auto numberOf = [](const Layer& layer) { return layer.info.number; };
    // The old layers are set aside so that those still listed keep their scenes, while their info
    // is replaced. The others go with this list.
    std::vector<Layer> before = std::exchange(layers, {});
    for (const LayerInfo& info : change.layers) {
        const auto known = std::ranges::find(before, info.number, numberOf);
        layers.push_back({info, known == before.end() ? Scene() : std::move(known->scene)});
    }
    // Runs after the list is rebuilt, so a new layer can receive its first pages; updates for a
    // layer not listed are passed over.
    for (const auto& [number, update] : change.updates)
        if (const auto layer = std::ranges::find(layers, number, numberOf); layer != layers.end())
            layer->scene.apply(update);
}

const Layer* Screen::find(LayerNumber number) const {
    for (const Layer& layer : layers)
        if (layer.info.number == number) return &layer;
    return nullptr;
}

std::vector<const Layer*> Screen::reachable() const {
    std::vector<const Layer*> found;
    // The kind of the last covering layer passed on the way down. With an app, three expanded
    // layers and a system-UI window from the bottom up, the window and all three expanded ones are
    // reached, if they have pages, and the app ends the walk. A covering layer without a page
    // still covers.
    std::optional<LayerKind> cover;
    for (auto layer = layers.rbegin(); layer != layers.rend(); ++layer) {
        if (cover && (cover != LayerKind::expanded || layer->info.kind != LayerKind::expanded)) break;
        if (layer->scene.top()) found.push_back(&*layer);
        if (layer->info.covers()) cover = layer->info.kind;
    }
    return found;
}

}  // namespace screen
