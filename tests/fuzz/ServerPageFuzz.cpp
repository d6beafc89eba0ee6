/*
 * Feeds raw bytes to ServerPage::parse and holds each page that comes out against the limits that
 * ServerPage itself declares. Bytes that do not parse are no failure and end the run at once.
 */
#include "platform/serverui/ServerPage.h"
#include "platform/values/Check.h"
#include "platform/values/Text.h"
#include "tests/fuzz/Readers.h"

namespace {

// Whatever a server sends, a page that is taken from it is one that the screen can hold.
void readPage(ByteView bytes) {
    const Result<ServerPage> page = ServerPage::parse(bytes);
    if (!page) return;
    const auto canBeShown = [](const std::string& text) {
        return !text.empty() && text.size() <= ServerPage::textSizeMax && isUtf8(text);
    };
    // The title alone may be empty; a paragraph or a label must have text.
    CHECK(page->title.empty() || canBeShown(page->title));
    // A page without any paragraph must already have been refused by parse.
    CHECK(!page->paragraphs.empty() && page->paragraphs.size() <= ServerPage::paragraphsMax);
    CHECK(page->elements.size() <= ServerPage::elementsMax);
    for (const std::string& paragraph : page->paragraphs) CHECK(canBeShown(paragraph));
    for (const ServerPage::Element& element : page->elements) CHECK(canBeShown(element.label));
}

}  // namespace

std::vector<Reader> readers() {
    const char* page =
        R"(<page title="a"><paragraph>a &amp; <b>ë</b></paragraph><element name="a" label="A"><clientInfo a="b"/></element></page>)";
    return {{readPage, {toBytes(page)}}};
}
