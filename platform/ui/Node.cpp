/*
 * Holds the tree of elements and notes each written property in unsent, together with the
 * animation of the turn, while properties has the values as they now stand. Changes to values and
 * to children tell the turn.
 */
#include "platform/ui/Node.h"

#include "platform/ui/Turn.h"

namespace ui {

Node::Node(std::string kind) : turn(Turn::current()), id(turn->newElementId()), kind(std::move(kind)) {}

void Node::set(const std::string& property, Value value) {
    if (properties.at(property) == value) return;
    std::optional<screen::Animation> hint = turn->animation;
    // Only a start that no viewer has seen needs telling; else the way begins wherever the drawing is.
    if (const auto earlier = unsent.find(property); hint && earlier != unsent.end())
        hint->from = earlier->second ? earlier->second->from : properties.at(property);
    // If 5 is written without animation and then 9 with one before anything is sent, the way
    // starts at 5. A removed property is noted here too.
    unsent[property] = std::move(hint);

    if (value.isNull())
        properties.erase(property);
    else
        properties[property] = std::move(value);
    turn->somethingChanged();
}

void Node::append(std::shared_ptr<Node> child) {
    children.push_back(std::move(child));
    turn->somethingChanged();
}

void Node::remove(const Node& child) {
    // Children are told apart by address, not by content.
    std::erase_if(children, [&](const auto& each) { return each.get() == &child; });
    turn->somethingChanged();
}

void Node::forEach(const std::function<void(Node&)>& visit) {
    visit(*this);
    for (const auto& child : children) child->forEach(visit);
}

screen::Element Node::element() const {
    screen::Element element{id, kind, outlets, properties};
    // Names of parts follow the element's own outlets, so both kinds go out in one list.
    for (const auto& [outlet, part] : parts) element.outlets.push_back(outlet);
    for (const auto& child : children) element.children.push_back(child->element());
    return element;
}

}  // namespace ui
