#include "platform/plinthos/Gestures.h"

#include <algorithm>

#include "platform/plinthos/Names.h"
#include "platform/values/Text.h"

namespace screen {
namespace {

Error notThere(std::string text) { return makeError(plinthos::Failure::notFound, std::move(text)); }

}  // namespace

std::string nameOfButton(const Element& button) {
    if (!button.text().empty()) return button.text();
    const std::string otherwise = button.kind == kinds::close ? "Close"
                                  : button.outlets.empty()    ? ""
                                                              : button.outlets[0];
    return button.properties.get(keys::label, otherwise);
}

std::string accessoryOf(const Element& element) {
    return element.takesText() && element.is(keys::focused) ? element.properties.get("accessory", "") : "";
}

Result<Gesture> tapOn(const Screen& screen, std::string_view name) {
    std::vector<std::string> names;
    for (const Layer* layer : screen.reachable()) {
        for (const Element* element : layer->scene.top()->usable()) {
            const auto gesture = [&](Action::Kind kind, double number = 0) {
                return Gesture{layer->info.number, {kind, element->id, number}};
            };
            const bool isOutlet = std::ranges::count(element->outlets, name) > 0;
            if (element->takesTaps()) {
                names.push_back(nameOfButton(*element));
                if (isOutlet || names.back() == name) return gesture(Action::Kind::tap);
            } else if (element->takesText()) {
                if (const std::string accessory = accessoryOf(*element); !accessory.empty()) {
                    names.push_back(accessory);
                    if (accessory == name) return gesture(Action::Kind::submit);
                }
                if (isOutlet || element->properties.at(keys::placeholder) == name) return gesture(Action::Kind::focus);
            } else if (element->kind == kinds::picker) {
                for (double row = 0; const std::string& text : textsIn(element->properties.at(keys::rows))) {
                    if (text == name) return gesture(Action::Kind::choose, row);
                    names.push_back(text);
                    ++row;
                }
            }
        }
    }
    return notThere("No button \"" + std::string(name) + "\" here. " +
                    (names.empty() ? "There is none." : "There are: " + join(names, ", ") + "."));
}

Result<Gesture> inFocusedField(const Screen& screen, Action::Kind kind, std::string text) {
    for (const Layer* layer : screen.reachable())
        for (const Element* element : layer->scene.top()->usable())
            if (layer->info.covers() && element->takesText() && element->is(keys::focused))
                return Gesture{layer->info.number, {kind, element->id, 0, std::move(text)}};
    return notThere("No field has the focus.");
}

Result<Gesture> showToScanner(const Screen& screen, std::string code) {
    for (const Layer* layer : screen.reachable())
        for (const Element* element : layer->scene.top()->usable())
            if (element->kind == kinds::scanner)
                return Gesture{layer->info.number, {Action::Kind::scan, element->id, 0, std::move(code)}};
    return notThere("No scanner is up.");
}

Result<Gesture> onTopPage(const Screen& screen, Action::Kind kind, double number) {
    const bool pullsUp = number < 0 && (kind == Action::Kind::drag || kind == Action::Kind::drop);
    for (const Layer* layer : screen.reachable())
        if (layer->info.covers() || (pullsUp && layer->info.takesDrags()))
            return Gesture{layer->info.number, {kind, layer->scene.top()->id, number}};
    return notThere("No card is up.");
}

}  // namespace screen
