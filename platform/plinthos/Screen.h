#pragma once

#include "platform/plinthos/Scene.h"

// The whole screen as a viewer has it.
namespace screen {

using LayerNumber = std::uint64_t;  // never used twice while the home process runs; never 0

// In the order in which layers lie, from the bottom up.
enum class LayerKind {
    app,           // the frontmost one
    card,          // a remote alert
    notification,  // a banner: one page, which is pressable
    expanded,      // an opened notification: its banner, the extension's pages, and a page with its actions
    systemUI,      // covers nothing: taps beside its pages and all keys go to what lies below
    alert,         // a user alert
    passcode,
};

struct LayerInfo {
    LayerNumber number = 0;
    LayerKind kind = LayerKind::app;
    std::string name;   // a card's class, a notification's identifier, an app's name
    std::string owner;  // the bundle identifier of the program that it belongs to
    bool statusBarHidden = false;
    std::vector<std::string> awakeReasons;  // why it keeps the screen awake
    double preferredHeight = 0;             // of an extension's scene; 0: as high as its page

    // Whether what lies below takes no input. Banners and system-UI windows leave room for it.
    bool covers() const { return kind != LayerKind::notification && kind != LayerKind::systemUI; }
    bool takesDrags() const { return kind != LayerKind::notification; }

    bool operator==(const LayerInfo&) const = default;
    static void fields(auto& info, auto field) {
        field("number", info.number);
        field("kind", info.kind);
        field("name", info.name);
        field("owner", info.owner);
        field("statusBarHidden", info.statusBarHidden);
        field("awakeReasons", info.awakeReasons);
        field("preferredHeight", info.preferredHeight);
    }
};

// An opened notification is three layers of the kind `expanded`, one above the other, which do not cover each other
// and are drawn as one sheet: the head (a page of the style `notification` with a close button), the extension's
// scene, and the actions (a page of the style `notification` that has only buttons).
struct Layer {
    LayerInfo info;
    Scene scene;

    static void fields(auto& layer, auto field) {
        field("info", layer.info);
        field("scene", layer.scene);
    }
};

struct ScreenChange {
    struct OfLayer {
        LayerNumber layer = 0;
        Update update;

        static void fields(auto& change, auto field) {
            field("layer", change.layer);
            field("update", change.update);
        }
    };

    std::vector<LayerInfo> layers;  // all that show now, from the bottom up
    std::vector<OfLayer> updates;   // in order; a layer that has just come begins empty

    static void fields(auto& change, auto field) {
        field("layers", change.layers);
        field("updates", change.updates);
    }
};

// It has no layers while the screen is off. Size, orientation, appearance and lock state are facts.
struct Screen {
    std::vector<Layer> layers;  // from the bottom up

    void apply(const ScreenChange& change);
    const Layer* find(LayerNumber number) const;
    // Those that have a page and are not covered, from the top down.
    std::vector<const Layer*> reachable() const;

    static void fields(auto& screen, auto field) { field("layers", screen.layers); }
};

}  // namespace screen
