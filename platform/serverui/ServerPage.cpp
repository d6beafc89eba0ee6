/*
 * Turns a server's XML into a page in one pass with Expat. Expat calls back into a reader made for
 * a single page: open() notes which part has begun, addText() gathers its text and close() stores
 * it, with the depth and the current part as the state between these calls. The first flaw stops
 * the parser and becomes the error's text, so a caller gets a whole page or an error.
 */
#include "platform/serverui/ServerPage.h"

#include <expat.h>

#include <algorithm>
#include <memory>

namespace {

class ServerPageReader {
public:
    Result<ServerPage> read(ByteView xml) {
        if (xml.size() > ServerPage::sizeMax) return posixError(posix::messageTooLong, "the page is too large");
        XML_SetUserData(parser_.get(), this);
        XML_SetStartDoctypeDeclHandler(parser_.get(),
                                       [](void* self, auto...) { from(self).refuse("a document type"); });
        XML_SetElementHandler(
            parser_.get(), [](void* self, const char* tag, const char** said) { from(self).open(tag, said); },
            [](void* self, const char*) { from(self).close(); });
        XML_SetCharacterDataHandler(parser_.get(), [](void* self, const char* text, int size) {
            from(self).addText({text, static_cast<std::size_t>(size)});
        });

        // The size limit checked above, 1 MiB, keeps this cast within the range of int.
        const auto size = static_cast<int>(xml.size());
        // A stop by refuse() makes this call fail too. The flaw noted first is then kept, and
        // Expat's own word for the stop is ignored.
        if (XML_Parse(parser_.get(), reinterpret_cast<const char*>(xml.data()), size, XML_TRUE) != XML_STATUS_OK)
            refuse(XML_ErrorString(XML_GetErrorCode(parser_.get())));
        if (page_.paragraphs.empty()) refuse("no paragraph");
        if (!flaw_.empty()) return posixError(posix::badMessage, "the page cannot be read: " + flaw_);
        return std::move(page_);
    }

private:
    enum class Part { other, title, paragraph, element };
    static constexpr int partDepth = 2, depthMax = 16;

    static ServerPageReader& from(void* self) { return *static_cast<ServerPageReader*>(self); }

    void refuse(const char* flaw) {
        // Expat may still make a callback after a stop, such as the end of an empty tag, so later
        // flaws must not replace the first.
        if (flaw_.empty()) flaw_ = flaw;
        XML_StopParser(parser_.get(), XML_FALSE);
    }

    void open(std::string_view tag, const char** said) {
        std::map<std::string, std::string> attributes;
        // Expat gives names and values in turn, with a null after the last pair.
        for (; *said; said += 2) attributes[said[0]] = said[1];
        if (++depth_ > depthMax) return refuse("tags too deep");
        if (depth_ == 1 && tag != "page") return refuse("no page");
        // The page is at depth 1 and its parts at depth 2. Deeper tags leave the part alone, so
        // "Read <b>this</b>" in a paragraph becomes "Read this".
        if (depth_ == partDepth) {
            part_ = tag == "title" ? Part::title : tag == "paragraph" ? Part::paragraph : Part::other;
            if (tag == "element") addElement({attributes["name"], attributes["label"]});
        } else if (part_ == Part::element && tag == "clientInfo") {
            // An entry that is already there stays: if two clientInfo tags share a name, the first
            // value wins.
            page_.elements.back().clientInfo.merge(attributes);
        }
    }

    void addElement(ServerPage::Element element) {
        if (element.name.empty() || element.label.empty()) return refuse("an element without name or label");
        if (element.label.size() > ServerPage::textSizeMax) return refuse("a label too long");
        if (std::ranges::count(page_.elements, element.name, &ServerPage::Element::name)) return refuse("a name twice");
        if (page_.elements.size() == ServerPage::elementsMax) return refuse("too many elements");
        page_.elements.push_back(std::move(element));
        // Set only once the element is stored, so open() can rely on there being a last element to
        // add client information to.
        part_ = Part::element;
    }

    void addText(std::string_view text) {
        if (part_ != Part::title && part_ != Part::paragraph) return;
        // Expat may split one text over several calls. Checking the end of text_ merges white
        // space across them: " a \n b" becomes "a b".
        for (const char letter : text) {
            const bool isSpace = std::string_view(" \t\r\n").find(letter) != std::string_view::npos;
            if (!isSpace || !(text_.empty() || text_.ends_with(' '))) text_ += isSpace ? ' ' : letter;
        }
    }

    void close() {
        // This compares the depth of the tag that is closing, before the decrement. The end of a
        // tag inside a paragraph therefore stores nothing yet.
        if (depth_-- != partDepth) return;
        std::string text = std::exchange(text_, {});
        const Part part = std::exchange(part_, Part::other);
        if (text.ends_with(' ')) text.pop_back();
        // A blank paragraph leaves no entry, so a page with only blank ones is refused for having
        // no paragraph.
        if (text.empty()) return;
        if (text.size() > ServerPage::textSizeMax) return refuse("a text too long");
        (part == Part::title ? page_.title : page_.paragraphs.emplace_back()) = std::move(text);
        if (page_.paragraphs.size() > ServerPage::paragraphsMax) refuse("too many paragraphs");
    }

    const std::unique_ptr<XML_ParserStruct, void (*)(XML_Parser)> parser_{XML_ParserCreate(nullptr), XML_ParserFree};
    ServerPage page_;
    std::string flaw_, text_;
    Part part_ = Part::other;
    int depth_ = 0;
};

}  // namespace

Result<ServerPage> ServerPage::parse(ByteView xml) { return ServerPageReader().read(xml); }
