#pragma once

#include "platform/values/Result.h"

// What one program shows, as data: a stack of pages, each a tree of elements. The program owns it and sends its
// changes; the home process and the viewers keep copies.
namespace screen {

using ElementId = std::uint32_t;  // chosen by the owner, and unique in its scene; never 0

// The children of a page are up to one each of `content`, `buttons` and `close`. Further kinds are a matter between
// the owner and the renderer.
namespace kinds {
inline constexpr const char *page = "page", *content = "content", *buttons = "buttons", *close = "close",
                            *title = "title", *text = "text", *image = "image", *button = "button", *link = "link",
                            *progress = "progress", *bar = "bar", *picker = "picker", *field = "field", *code = "code",
                            *gauge = "gauge", *item = "item", *row = "row", *column = "column", *overlay = "overlay",
                            *scanner = "scanner";
}  // namespace kinds

// The properties that the home process and `device ui` read or write. Others pass through to the renderer.
namespace keys {
// Of a page: "Start"; the pagebook's name; one of the styles below.
inline constexpr const char *identifier = "identifier", *pagebook = "pagebook", *style = "style";
// Booleans; they hold for the children too.
inline constexpr const char *hidden = "hidden", *disabled = "disabled";
inline constexpr const char* alpha = "alpha";  // 0 counts as hidden
// Finished texts: what it shows; an item's second line; an empty field's hint; what stands for one without a text.
inline constexpr const char *text = "text", *detail = "detail", *placeholder = "placeholder", *label = "label";
inline constexpr const char* name = "name";            // of an image's drawing; of an app's icon, "app:IDENTIFIER"
inline constexpr const char* pressable = "pressable";  // boolean: takes a tap although it is no button, link or close
// Of a field or code. The text of a secure one becomes dots in the home process, so no viewer ever has it.
inline constexpr const char *focused = "focused", *secure = "secure", *length = "length";
inline constexpr const char *rows = "rows", *selected = "selected";    // of a picker: texts, and an index
inline constexpr const char *value = "value", *charging = "charging";  // of a bar or gauge: 0 to 1; boolean
inline constexpr const char* shakes = "shakes";                        // a count: the element shakes whenever it grows
}  // namespace keys

namespace styles {
inline constexpr const char *card = "card", *alert = "alert", *notification = "notification", *pill = "pill",
                            *passcode = "passcode", *full = "full";
}  // namespace styles

struct Element {
    ElementId id = 0;
    std::string kind;
    std::vector<std::string> outlets;
    Dictionary properties;
    std::vector<Element> children;

    std::string text() const { return properties.get(keys::text, ""); }
    bool is(std::string_view flag) const { return properties.get(flag, false); }
    bool takesTaps() const;
    bool takesText() const;

    Element* find(ElementId wanted);  // itself or a descendant
    const Element* find(ElementId wanted) const;
    // Itself and its descendants in reading order, without what is hidden; `usable` also leaves out what is disabled.
    std::vector<const Element*> visible() const;
    std::vector<const Element*> usable() const;

    bool operator==(const Element&) const = default;
    static void fields(auto& element, auto field) {
        field("id", element.id);
        field("kind", element.kind);
        field("outlets", element.outlets);
        field("properties", element.properties);
        field("children", element.children);
    }
};

// How a renderer draws the way to a property's new value. It is no part of the scene: a late viewer sees the end.
struct Animation {
    enum class Curve { easeInOut, easeIn, easeOut, linear };

    Value from;  // null: from where it is
    double durationSeconds = 0, delaySeconds = 0;
    Curve curve = Curve::easeInOut;

    static void fields(auto& animation, auto field) {
        field("from", animation.from);
        field("duration", animation.durationSeconds);
        field("delay", animation.delaySeconds);
        field("curve", animation.curve);
    }
};

struct Change {
    ElementId element = 0;  // one that is not in the scene is passed over
    std::string property;
    Value value;  // null removes the property
    std::optional<Animation> animation;

    static void fields(auto& change, auto field) {
        field("element", change.element);
        field("property", change.property);
        field("value", change.value);
        field("animation", change.animation);
    }
};

// The changes of one turn, which take effect in the order of these fields.
struct Update {
    std::vector<Element> pages;  // whole; one with the id of a page that is there replaces it, a new one lies on top
    std::optional<std::vector<ElementId>> stack;  // the pages that stay, from the bottom up
    std::vector<Change> changes;

    bool empty() const { return pages.empty() && !stack && changes.empty(); }
    static void fields(auto& update, auto field) {
        field("pages", update.pages);
        field("stack", update.stack);
        field("changes", update.changes);
    }
};

struct Scene {
    std::vector<Element> pages;  // from the bottom up; only the last takes input

    void apply(const Update& update);
    const Element* top() const { return pages.empty() ? nullptr : &pages.back(); }
    Element* find(ElementId id);
    const Element* find(ElementId id) const;

    static void fields(auto& scene, auto field) { field("pages", scene.pages); }
};

// What the user does to a scene. The home process passes on only what a finger could do: on the top page of a layer
// that is not covered, to an element that is neither hidden nor disabled. It changes nothing itself: the owner writes
// a field's text, a picker's choice and the card's place.
struct Action {
    enum class Kind {
        tap,        // `element` takes taps
        choose,     // `element` is a picker, `number` the row
        focus,      // `element` is a field or code that was tapped
        type,       // `text` goes to the end of `element`, a field or code
        backspace,  // in `element`
        submit,     // Return in `element`
        tapBeside,  // `element` is the page, here and below
        drag,       // the finger is down, `number` points below where it began
        drop,       // the finger lets go, at `number` points a second downwards
        measured,   // the renderer's word that the page is `number` points high; for any page, and no user input
        scan,       // `text` is a code that is held to `element`, a scanner
    };

    Kind kind = Kind::tap;
    ElementId element = 0;
    double number = 0;
    std::string text;

    static void fields(auto& action, auto field) {
        field("kind", action.kind);
        field("element", action.element);
        field("number", action.number);
        field("text", action.text);
    }
};

// What the home process holds for one scene. One that goes beyond is ended.
inline constexpr std::size_t pagesMax = 16, elementsMax = 4096, elementDepthMax = 16;
inline constexpr std::size_t textSizeMax = 64 << 10, sceneSizeMax = 4 << 20;

}  // namespace screen
