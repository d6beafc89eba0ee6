#include "platform/serverui/ServerPage.h"
#include "platform/values/Check.h"
#include "platform/values/Text.h"

// Whatever a server sends, a page that is taken from it is one that the screen can hold.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    const Result<ServerPage> page = ServerPage::parse({bytes, size});
    if (!page) return 0;
    const auto canBeShown = [](const std::string& text) {
        return !text.empty() && text.size() <= ServerPage::textSizeMax && isUtf8(text);
    };
    CHECK(page->title.empty() || canBeShown(page->title));
    CHECK(!page->paragraphs.empty() && page->paragraphs.size() <= ServerPage::paragraphsMax);
    CHECK(page->elements.size() <= ServerPage::elementsMax);
    for (const std::string& paragraph : page->paragraphs) CHECK(canBeShown(paragraph));
    for (const ServerPage::Element& element : page->elements) CHECK(canBeShown(element.label));
    return 0;
}
