#include "plinthos/Reach.h"

#include <algorithm>
#include <cmath>

#include "platform/plinthos/Names.h"
#include "platform/values/Text.h"

namespace {

using Kind = screen::Action::Kind;

constexpr std::size_t typedSizeMax = 4096;
constexpr double pointsMax = 1e6;

Error outOfReach(std::string text) { return makeError(plinthos::Failure::outOfReach, std::move(text)); }

bool fitsElement(const screen::Action& action, const screen::Element& element, const screen::Layer& layer) {
    const bool takesKeys = layer.info.covers() && element.takesText();
    switch (action.kind) {
        case Kind::tap: return element.takesTaps();
        case Kind::choose: {
            const Array* rows = element.properties.find<Array>(screen::keys::rows);
            return element.kind == screen::kinds::picker && rows && action.number >= 0 &&
                   action.number == std::floor(action.number) && static_cast<std::size_t>(action.number) < rows->size();
        }
        case Kind::focus: return takesKeys;
        case Kind::type:
        case Kind::backspace:
        case Kind::submit: return takesKeys && element.is(screen::keys::focused);
        case Kind::scan: return element.kind == screen::kinds::scanner;
        case Kind::tapBeside: return layer.info.covers() && &element == layer.scene.top();
        case Kind::drag: return layer.info.takesDrags() && &element == layer.scene.top();
        default: return false;
    }
}

}  // namespace

Result<void> checkReach(const screen::Screen& screen, screen::LayerNumber number, const screen::Action& action) {
    if (!(std::abs(action.number) <= pointsMax) || action.text.size() > typedSizeMax || !isUtf8(action.text))
        return outOfReach("that is no sensible input");
    const screen::Layer* layer = screen.find(number);
    if (!layer) return outOfReach("it is no longer on the screen");

    // A finger lets go also of a card that has been covered meanwhile.
    if (action.kind == Kind::measured || action.kind == Kind::drop)
        return std::ranges::count(layer->scene.pages, action.element, &screen::Element::id)
                   ? Error()
                   : outOfReach("the page is no longer on the screen");

    if (!std::ranges::count(screen.reachable(), layer)) return outOfReach("it is covered");
    for (const screen::Element* element : layer->scene.top()->usable())
        if (element->id == action.element)
            return fitsElement(action, *element, *layer) ? Error() : outOfReach("it does not take that");
    return outOfReach("it is hidden, disabled or covered");
}
