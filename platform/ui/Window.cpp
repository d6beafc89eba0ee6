/*
 * Turns a stack of view controllers into a scene and sends the stage only what differs from the
 * scene sent before, kept in sent_. For each sheet from sheets(), send() lets describe() build an
 * element tree; one of the same shape as before travels as property changes, any other travels
 * whole. handle() goes the other way, from an action's element in sent_ to a page. Sending works
 * only while whileShown_ holds something: appear() fills it, and disappear() or a fault empties
 * it.
 */
#include "platform/ui/Window.h"

#include <algorithm>

#include "platform/plinthos/HomeFacts.h"
#include "platform/ui/Bundle.h"
#include "platform/ui/Node.h"
#include "platform/ui/Turn.h"
#include "platform/ui/UILog.h"

namespace ui {
namespace {

using screen::Change;
using screen::Element;

// Compares ids and nesting, not properties, so that collectChanges() can pair children by index.
bool haveSameShape(const Element& a, const Element& b) {
    return a.id == b.id && std::ranges::equal(a.children, b.children, haveSameShape);
}

void collectChanges(const Element& before, const Element& after, std::vector<Change>& changes) {
    for (const auto& [key, value] : before.properties)
        if (!after.properties.contains(key)) changes.push_back({after.id, key});
    for (const auto& [key, value] : after.properties)
        if (before.properties.at(key) != value) changes.push_back({after.id, key, value});
    for (std::size_t index = 0; index < after.children.size(); ++index)
        collectChanges(before.children[index], after.children[index], changes);
}

// Empties node.unsent, so that each animation is handed over once. Entries without one are
// dropped: comparing scenes finds those changes.
void takeAnimations(Node& node, screen::ElementId id, const std::string& prefix, std::vector<Change>& animated) {
    for (auto& [key, animation] : std::exchange(node.unsent, {}))
        if (animation) animated.push_back({id, prefix + key, node.properties.at(key), std::move(animation)});
}

Error faultOf(const Page& page) {
    const std::vector<std::string> unhandled = page.unhandledActions();
    if (unhandled.empty()) return page.error();
    const Path pagebook = page.view().get(screen::keys::pagebook).to<std::string>().value_or("");
    return resourceError(pagebook / (page.identifier() + ".json"), "nobody handles the action " + unhandled.front());
}

}  // namespace

Window::Window(std::shared_ptr<ViewController> root, std::shared_ptr<screen::Stage> stage, const char* style)
    : root(std::move(root)), stage_(std::move(stage)), style_(style) {}

void Window::appear() {
    const auto turn = Turn::current();
    whileShown_.push_back(turn->atEachEnd([this] { send(); }));
    for (const FactInfo* fact : {&facts::screenSize, &facts::orientation})
        whileShown_.push_back(Facts().observe(*fact, turn->queue, [this] { send(); }));
    root->beginAppearance(ViewController::Towards::visible);
    root->endAppearance();
    send();
}

void Window::disappear() {
    // Cleared first, so that nothing below is sent. The root hears viewDidDisappear() last, after
    // whatever it presents has ended.
    whileShown_.clear();
    sent_ = {};
    root->beginAppearance(ViewController::Towards::hidden);
    root->endPresentation();
    root->endAppearance();
}

void Window::handle(const screen::Action& action) {
    using Kind = screen::Action::Kind;
    // Sheets run from the bottom up, so the topmost match wins. Holding a shared_ptr keeps the
    // controller alive even if its page's handler dismisses it.
    std::shared_ptr<ViewController> target;
    for (const Sheet& sheet : sheets()) {
        const Element* sent = sent_.find(sheet.outer->view().node()->id);
        const bool isLeaving = sheet.presentation && sheet.presentation->isBeingDismissed();
        if (sent && sent->find(action.element) && !isLeaving) target = sheet.outer->innermost().shared_from_this();
    }
    // The first drag finds its page by the element; later ones and the drop go to that same page
    // while its controller lives. The drop ends this.
    if (action.kind == Kind::drag || action.kind == Kind::drop) {
        if (const auto dragged = dragged_.lock()) target = dragged;
        dragged_ = action.kind == Kind::drag ? target : nullptr;
    }
    if (target) target->page.handle(action);
    send();
}

std::vector<Window::Sheet> Window::sheets() const {
    std::vector<Sheet> found{{root.get(), nullptr}};
    while (const Presentation* next = found.back().outer->presentation_.get())
        found.push_back({next->presented.get(), next});
    // Filtered only after the walk, since something may be presented over an empty page. A page
    // with an error stays, for send() to report.
    std::erase_if(found, [](const Sheet& sheet) {
        const Page& page = sheet.outer->innermost().page;
        const bool isEmpty = page.view().node()->children.empty() && !page.error();
        return isEmpty || (sheet.presentation && !sheet.presentation->showsItsView());
    });
    return found;
}

Element Window::describe(const Sheet& sheet, std::vector<Change>& animated) const {
    Node& inner = *sheet.outer->innermost().view().node();
    Element element = inner.element();
    // The outer view's id stays the same when a navigation controller changes its page, so the
    // stack does not change.
    element.id = sheet.outer->view().node()->id;
    for (const auto& section : inner.children)
        section->forEach([&](Node& node) { takeAnimations(node, node.id, "", animated); });

    // Properties of the innermost page win, then those of the outermost controller that has them.
    const auto takeIn = [&](Node& node, const std::string& prefix) {
        for (const auto& [key, value] : node.properties)
            if (!element.properties.contains(prefix + key)) element.properties[prefix + key] = value;
        takeAnimations(node, element.id, prefix, animated);
    };
    for (const ViewController* each = sheet.outer; each; each = each->child_.get()) takeIn(*each->view().node(), "");
    if (const View dimming = sheet.presentation ? sheet.presentation->dimmingView() : View())
        takeIn(*dimming.node(), "dimming.");

    if (!element.properties.contains(screen::keys::style)) {
        const bool isCard = sheet.outer->modalPresentationStyle != ModalPresentationStyle::fullScreen;
        element.properties[screen::keys::style] = !sheet.presentation ? style_
                                                  : isCard            ? screen::styles::card
                                                                      : screen::styles::full;
    }
    return element;
}

void Window::send() {
    if (whileShown_.empty()) return;
    screen::Scene scene;
    std::vector<Change> animated;
    for (const Sheet& sheet : sheets()) {
        ViewController& inner = sheet.outer->innermost();
        if (const Error fault = faultOf(inner.page)) {
            ui_log.fault("### %{public}@", fault.text);
            whileShown_.clear();
            return stage_->fail(fault);
        }
        inner.updateKeyboard();
        if (sheet.presentation) sheet.presentation->layOut();
        scene.pages.push_back(describe(sheet, animated));
    }

    screen::Update update;
    std::vector<screen::ElementId> stack;
    for (const Element& page : scene.pages) {
        stack.push_back(page.id);
        if (const Element* before = sent_.find(page.id); before && haveSameShape(*before, page))
            collectChanges(*before, page, update.changes);
        else
            update.pages.push_back(page);
    }
    // From pages 1 and 2 to an unchanged page 1, the update holds only the stack with 1.
    if (!std::ranges::equal(stack, sent_.pages, {}, {}, &Element::id)) update.stack = std::move(stack);
    // An animated change replaces a plain one of the same property. It goes out even if its end
    // value is the one last sent, when comparing finds nothing.
    for (Change& change : animated) {
        std::erase_if(update.changes, [&](const Change& plain) {
            return plain.element == change.element && plain.property == change.property;
        });
        update.changes.push_back(std::move(change));
    }
    // Replaced only now, because the comparison above points into the old scene.
    sent_ = std::move(scene);
    if (!update.empty()) stage_->show(std::move(update));
}

}  // namespace ui
