/*
 * Puts dots in place of secure text in an update meant for viewers. Whole pages are walked element
 * by element, while single changes are rebuilt from the scene, which must already have had the
 * update.
 */
#include "plinthos/SecureText.h"

namespace {

using screen::Element;
namespace keys = screen::keys;

void hideSecureText(Element& element, const screen::Scene& scene) {
    if (element.properties.contains(keys::text)) {
        // A later change in the same update may have made this element secure, which only the
        // scene shows.
        const Element* now = element.takesText() ? scene.find(element.id) : nullptr;
        if (element.is(keys::secure) || (now && now->is(keys::secure)))
            element.properties[keys::text] = dotsFor(element.text());
    }
    for (Element& child : element.children) hideSecureText(child, scene);
}

}  // namespace

std::string dotsFor(std::string_view text) {
    std::string dots;
    // UTF-8 continuation bytes have the form 10xxxxxx and are skipped, so the two bytes of "é"
    // give one dot.
    for (const char byte : text)
        if ((byte & 0xc0) != 0x80) dots += "•";
    return dots;
}

screen::Update withoutSecureText(screen::Update update, const screen::Scene& scene) {
    for (Element& page : update.pages) hideSecureText(page, scene);
    for (screen::Change& change : std::exchange(update.changes, {})) {
        if (change.property == keys::text || change.property == keys::secure) {
            const Element* element = scene.find(change.element);
            // The element has gone by the end of the update, so its text is not sent at all.
            if (!element) continue;
            // The text is sent as it has ended up, since it may have been secure for a part of this update.
            if (element->takesText() || element->is(keys::secure) || change.property == keys::secure) {
                const std::string shown = element->is(keys::secure) ? dotsFor(element->text()) : element->text();
                // Built afresh without an animation, which could carry earlier text.
                update.changes.push_back({element->id, keys::text, shown});
                if (change.property == keys::text) continue;
            }
        }
        update.changes.push_back(std::move(change));
    }
    return update;
}
