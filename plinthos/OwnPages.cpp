#include "plinthos/OwnPages.h"

#include "platform/values/Text.h"

namespace ownPages {
namespace {

using namespace screen;

constexpr std::size_t charactersMax = 1000;
constexpr ElementId firstOther = 10;

std::string shortened(std::string_view text) {
    std::u32string characters = toCodePoints(text);
    if (characters.size() > charactersMax) characters.replace(charactersMax, characters.npos, U"…");
    return toUtf8(characters);
}

Element withText(const char* kind, std::string outlet, std::string_view text, ElementId id = 0) {
    return {id, kind, {std::move(outlet)}, {{keys::text, shortened(text)}, {keys::hidden, text.empty()}}};
}

// Escape presses it.
Element cancelButton(std::string outlet, std::string_view text) {
    Element button = withText(kinds::button, std::move(outlet), text);
    button.properties["cancels"] = true;
    return button;
}

void numberTheRest(Element& element, ElementId& next) {
    if (element.id == 0) element.id = next++;
    for (Element& child : element.children) numberTheRest(child, next);
}

Element makePage(const char* identifier, const char* style, std::vector<Element> content,
                 std::vector<Element> buttons = {}) {
    for (ElementId id = firstButton; Element & button : buttons) button.id = id++;
    Element made{page, kinds::page, {}, {{keys::identifier, identifier}, {keys::style, style}}};
    if (!content.empty()) made.children.push_back({.kind = kinds::content, .children = std::move(content)});
    if (!buttons.empty()) made.children.push_back({.kind = kinds::buttons, .children = std::move(buttons)});
    ElementId next = firstOther;
    numberTheRest(made, next);
    return made;
}

std::vector<Element> buttonsFor(const std::vector<NotificationAction>& actions) {
    std::vector<Element> buttons;
    for (const NotificationAction& action : actions)
        buttons.push_back(withText(kinds::button, shortened(action.identifier), action.title));
    return buttons;
}

Element notificationPage(const char* identifier, const std::string& bundleIdentifier,
                         const NotificationContent& content, std::vector<Element> buttons) {
    std::vector<std::string> lines{content.title, content.subtitle, content.body};
    std::erase(lines, "");
    Element item = withText(kinds::item, "summary", lines.empty() ? bundleIdentifier : lines.front());
    if (!lines.empty()) lines.erase(lines.begin());
    item.properties.merge({{keys::name, "app:" + bundleIdentifier}, {keys::detail, shortened(join(lines, "\n"))}});

    Element made = makePage(identifier, styles::notification, {item}, std::move(buttons));
    made.children.push_back({close, kinds::close, {"closeButton"}});
    return made;
}

}  // namespace

Element alert(const UserAlert& alert) {
    return makePage("Alert", styles::alert,
                    {withText(kinds::title, "header", alert.header), withText(kinds::text, "message", alert.message)},
                    {withText(kinds::button, "defaultButton", alert.defaultButton.empty() ? "OK" : alert.defaultButton),
                     cancelButton("otherButton", alert.otherButton)});
}

Element passcode(std::string_view purpose) {
    const Dictionary properties{
        {keys::secure, true}, {keys::focused, true}, {keys::label, "Passcode"}, {"digits", true}};
    return makePage("Passcode", styles::passcode,
                    {withText(kinds::title, "title", "Enter your passcode"),
                     withText(kinds::text, "purpose", purpose),
                     {field, kinds::field, {"passcodeField"}, properties},
                     withText(kinds::text, "hint", "", hint)},
                    {withText(kinds::button, "unlockButton", "Unlock"), cancelButton("cancelButton", "Cancel")});
}

Element app(const std::string& bundleIdentifier, const std::string& name, const std::string& url) {
    return makePage("App", styles::full,
                    {withText(kinds::title, "name", name),
                     {0, kinds::image, {"icon"}, {{keys::name, "app:" + bundleIdentifier}}},
                     withText(kinds::text, "address", url)});
}

Element banner(const std::string& bundleIdentifier, const NotificationContent& content) {
    Element made = notificationPage("Banner", bundleIdentifier, content, buttonsFor(content.actions));
    made.outlets = {"banner"};
    made.properties.merge({{keys::pressable, true}, {keys::label, "Open"}});
    made.children.back().properties[keys::label] = "Clear";
    return made;
}

Element notificationHead(const std::string& bundleIdentifier, const NotificationContent& content) {
    return notificationPage("NotificationHead", bundleIdentifier, content, {});
}

Element notificationActions(const std::vector<NotificationAction>& actions) {
    return makePage("NotificationActions", styles::notification, {}, buttonsFor(actions));
}

}  // namespace ownPages
