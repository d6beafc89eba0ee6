/*
 * Keeps a copy of a program's scene current and answers questions about its elements. An update is
 * merged in three steps, pages, stack and single changes, each of which sees the result of the one
 * before. Searches and lists give pointers into the tree itself, so they must not be kept across
 * the next apply().
 */
#include "platform/plinthos/Scene.h"

#include <algorithm>

namespace screen {
namespace {

void collectElements(const Element& element, std::initializer_list<const char*> without,
                     std::vector<const Element*>& found) {
    // Returning before the children are visited leaves out the whole subtree: a button inside a
    // group with alpha 0 is not listed, whatever its own alpha. An element without the property
    // counts as opaque.
    if (element.properties.get(keys::alpha, 1.0) <= 0) return;
    for (const char* flag : without)
        if (element.is(flag)) return;
    found.push_back(&element);
    for (const Element& child : element.children) collectElements(child, without, found);
}

}  // namespace

bool Element::takesTaps() const {
    return kind == kinds::button || kind == kinds::link || kind == kinds::close || is(keys::pressable);
}

bool Element::takesText() const { return kind == kinds::field || kind == kinds::code; }

const Element* Element::find(ElementId wanted) const {
    if (id == wanted) return this;
    for (const Element& child : children)
        if (const Element* found = child.find(wanted)) return found;
    return nullptr;
}

// Casting the const away is sound here because this element is itself not const.
Element* Element::find(ElementId wanted) { return const_cast<Element*>(std::as_const(*this).find(wanted)); }

std::vector<const Element*> Element::visible() const {
    std::vector<const Element*> found;
    collectElements(*this, {keys::hidden}, found);
    return found;
}

std::vector<const Element*> Element::usable() const {
    std::vector<const Element*> found;
    collectElements(*this, {keys::hidden, keys::disabled}, found);
    return found;
}

void Scene::apply(const Update& update) {
    for (const Element& page : update.pages) {
        const auto known = std::ranges::find(pages, page.id, &Element::id);
        if (known == pages.end())
            pages.push_back(page);
        else
            *known = page;
    }
    if (update.stack) {
        // Rebuilds the list in the order of the stack and drops the pages it does not name. Each
        // page is erased once moved, so an id given twice counts once, and an unknown one is
        // skipped: pages 1, 2, 3 with the stack 3, 1, 3, 9 become 3, 1.
        std::vector<Element> before = std::exchange(pages, {});
        for (const ElementId id : *update.stack) {
            const auto page = std::ranges::find(before, id, &Element::id);
            if (page == before.end()) continue;
            pages.push_back(std::move(*page));
            before.erase(page);
        }
    }
    // Comes last, so a change can address an element of a page that arrived in the same update,
    // while one for a page just dropped finds nothing.
    for (const Change& change : update.changes) {
        Element* element = find(change.element);
        if (!element) continue;
        if (change.value.isNull())
            element->properties.erase(change.property);
        else
            element->properties[change.property] = change.value;
    }
}

const Element* Scene::find(ElementId id) const {
    for (const Element& page : pages)
        if (const Element* found = page.find(id)) return found;
    return nullptr;
}

Element* Scene::find(ElementId id) { return const_cast<Element*>(std::as_const(*this).find(id)); }

}  // namespace screen
