#include "plinthos/DataSize.h"

#include "platform/plinthos/Names.h"

namespace {

constexpr std::size_t costOfAValue = 64;

struct ValueBounds {
    int depth;
    std::size_t textSize;
};
constexpr ValueBounds userInfoBounds{32, SIZE_MAX}, propertyBounds{8, screen::textSizeMax};

// Adds up, and keeps the first fault.
class Tally {
public:
    void add(std::string_view text, ValueBounds bounds) {
        if (text.size() > bounds.textSize) refuse("a text is too long");
        size_ += costOfAValue + text.size();
    }

    void add(const Dictionary& entries, ValueBounds bounds) {
        for (const auto& [key, value] : entries) {
            add(std::string_view(key), bounds);
            add(value, bounds);
        }
    }

    void add(const Value& value, ValueBounds bounds) {
        size_ += costOfAValue;
        if (bounds.depth-- == 0) return refuse("values nest too deeply");
        if (value.as<LiveObject>() || value.as<Archived>()) return refuse("a value is no plain data");
        if (const auto* text = value.as<std::string>()) add(std::string_view(*text), bounds);
        if (const auto* bytes = value.as<Bytes>()) size_ += bytes->size();
        if (const auto* entries = value.as<Dictionary>()) add(*entries, bounds);
        if (const auto* array = value.as<Array>())
            for (const Value& each : *array) add(each, bounds);
    }

    void addPages(const std::vector<screen::Element>& pages) {
        if (pages.size() > screen::pagesMax) refuse("there are too many pages");
        for (const screen::Element& page : pages) addElement(page, 1);
    }

    Result<std::size_t> total(std::size_t sizeMax) {
        if (size_ > sizeMax) refuse("it is too large");
        if (fault_) return fault_;
        return size_;
    }

private:
    void addElement(const screen::Element& element, std::size_t depth) {
        if (++elements_ > screen::elementsMax) return refuse("there are too many elements");
        if (depth > screen::elementDepthMax) return refuse("elements nest too deeply");
        size_ += sizeof element;
        add(std::string_view(element.kind), propertyBounds);
        for (const std::string_view outlet : element.outlets) add(outlet, propertyBounds);
        add(element.properties, propertyBounds);
        for (const screen::Element& child : element.children) addElement(child, depth + 1);
    }

    void refuse(const char* reason) {
        if (!fault_) fault_ = tooMuch(reason);
    }

    std::size_t size_ = 0, elements_ = 0;
    Error fault_;
};

}  // namespace

Result<std::size_t> sizeOfUserInfo(const Dictionary& userInfo) {
    Tally tally;
    tally.add(userInfo, userInfoBounds);
    return tally.total(screen::sceneSizeMax);
}

Result<std::size_t> sizeOfPages(const std::vector<screen::Element>& pages) {
    Tally tally;
    tally.addPages(pages);
    return tally.total(screen::sceneSizeMax);
}

Result<std::size_t> sizeOfUpdate(const screen::Update& update) {
    if (update.stack && update.stack->size() > screen::pagesMax) return tooMuch("there are too many pages");
    Tally tally;
    tally.addPages(update.pages);
    for (const screen::Change& change : update.changes) {
        tally.add(std::string_view(change.property), propertyBounds);
        tally.add(change.value, propertyBounds);
        if (change.animation) tally.add(change.animation->from, propertyBounds);
    }
    return tally.total(screen::sceneSizeMax);
}

Error tooMuch(std::string text) { return makeError(plinthos::Failure::tooMuch, std::move(text)); }
