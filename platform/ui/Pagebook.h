#pragma once

#include "platform/ui/Bundle.h"
#include "platform/ui/Page.h"

namespace ui {

// A folder of pages, each a JSON file named by its identifier. docs/inside/cards.md tells their form.
class Pagebook {
public:
    static constexpr std::string_view startPage = "Start";

    explicit Pagebook(std::string name, std::shared_ptr<Bundle> bundle = Bundle::main())
        : name(std::move(name)), bundle_(std::move(bundle)) {}

    // A new page with its texts localized. "ScanSmall" is "Scan" where it has no file of its own. A file that is
    // missing or faulty gives a broken page, whose error names file and reason.
    Page load(std::string_view identifier) const;

    template <class Controller, class... Arguments>
    std::shared_ptr<Controller> instantiate(std::string_view identifier, Arguments&&... arguments) const {
        return std::make_shared<Controller>(load(identifier), std::forward<Arguments>(arguments)...);
    }

    std::vector<std::string> pages() const;

    const std::string name;

private:
    const std::shared_ptr<Bundle> bundle_;
};

// Reads all pages and texts of a bundle as data, and answers what is wrong, one line each: a faulty file, a key without
// a text or with two, an image without a drawing. That every action has a handler is checked when a page is shown.
std::vector<std::string> checkPagebooks(const Bundle& bundle);

}  // namespace ui
