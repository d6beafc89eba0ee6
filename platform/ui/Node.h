#pragma once

#include <map>

#include "platform/plinthos/Scene.h"
#include "platform/queues/Time.h"

namespace ui {

class Player;
class Turn;

// One element as its owner holds it. Views are handles on it, and a Window sends it. Belongs to the main queue.
struct Node {
    explicit Node(std::string kind);

    void set(const std::string& property, Value value);  // null removes it
    void append(std::shared_ptr<Node> child);
    void remove(const Node& child);

    // Itself and all below it, in reading order.
    void forEach(const std::function<void(Node&)>& visit);
    screen::Element element() const;

    const std::shared_ptr<Turn> turn;
    const screen::ElementId id;
    const std::string kind;
    std::vector<std::string> outlets;
    std::map<std::string, std::string> parts;  // outlet to the name of a part
    Dictionary properties;
    std::vector<std::shared_ptr<Node>> children;
    // What was written since it was last sent, and how the way there is to be drawn.
    std::map<std::string, std::optional<screen::Animation>> unsent;

    std::string action;  // of the page: for a tap, or Return in a field
    std::function<void(const std::string&)> insertText, scanned;
    Task deleteBackward, changed;
    std::shared_ptr<Player> player;  // of a film
};

}  // namespace ui
