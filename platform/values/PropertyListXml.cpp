/*
 * Writes and reads the XML form. write() walks the value and appends indented elements to one
 * string, with texts and keys going through escaped(). XmlReader descends recursively over a
 * single view, rest_, which its small methods shorten from the front: value() opens an element,
 * gives plain content to scalar() and calls itself for what arrays and dictionaries hold. An error
 * goes up through all callers and ends the reading.
 */
#include <algorithm>

#include "platform/values/PropertyListForms.h"
#include "platform/values/Text.h"

namespace plist {
namespace {

constexpr std::pair<std::string_view, char> entities[] = {
    {"amp", '&'}, {"lt", '<'}, {"gt", '>'}, {"quot", '"'}, {"apos", '\''}};

Result<std::string> escaped(std::string_view text) {
    std::string out;
    for (char letter : toUtf8(toCodePoints(text))) {
        // Where char is signed, the bytes of a letter like é are negative and would count as
        // control characters without the cast.
        if (static_cast<unsigned char>(letter) < ' ' && letter != '\t' && letter != '\n' && letter != '\r')
            return posixError(posix::invalidArgument, "XML cannot hold a control character");
        switch (letter) {
            case '&': out += "&amp;"; break;
            case '<': out += "&lt;"; break;
            case '>': out += "&gt;"; break;
            // XML parsers turn a bare carriage return into a line feed; as a reference it is kept.
            case '\r': out += "&#13;"; break;
            default: out += letter;
        }
    }
    return out;
}

Result<void> write(const Value& value, const std::string& indent, std::string& out) {
    const auto element = [&](const std::string& name, const std::string& content) {
        out += indent + "<" + name + ">" + content + "</" + name + ">\n";
    };
    if (const auto* array = value.as<Array>()) {
        out += indent + "<array>\n";
        for (const Value& inner : *array) TRY(write(inner, indent + '\t', out));
        out += indent + "</array>\n";
    } else if (const auto* dictionary = value.as<Dictionary>()) {
        out += indent + "<dict>\n";
        for (const Entry& entry : *dictionary) {
            const std::string key = TRY(escaped(entry.key));
            out += indent + "\t<key>" + key + "</key>\n";
            TRY(write(entry.value, indent + '\t', out));
        }
        out += indent + "</dict>\n";
    } else if (const auto* text = value.as<std::string>()) {
        const std::string content = TRY(escaped(*text));
        element("string", content);
    } else if (const auto* bytes = value.as<Bytes>()) {
        element("data", toBase64(*bytes));
    } else if (value.as<bool>()) {
        // The branch asks whether a boolean is there, not whether it is true, so false gets its
        // empty element here as well.
        out += indent + "<" + value.description() + "/>\n";
    } else {
        element(value.as<Date>() ? "date" : value.as<double>() ? "real" : "integer", value.description());
    }
    return {};
}

// Answers nothing for an unknown name or for content that does not parse. A string keeps its white
// space, the other kinds are trimmed. Since word looks into content, it must not be used once the
// data branch has changed that.
std::optional<Value> scalar(std::string_view name, std::string content) {
    if (name == "string") return content;
    std::string_view word = trimmed(content);
    if (name == "true" || name == "false") return word.empty() ? std::optional<Value>(name == "true") : std::nullopt;
    if (name == "date") return Date::parse(word);
    if (name == "data") {
        // Base64 may be wrapped and indented, so white space goes from the middle as well.
        std::erase_if(content, [](char letter) { return trimmed({&letter, 1}).empty(); });
        return fromBase64(content);
    }
    if (word.starts_with('+')) word.remove_prefix(1);
    if (name == "real") return parseNumber<double>(word);
    if (name != "integer") return {};
    // Signed comes first, so 255 is an int64_t; UINT64_MAX does not fit there and is left to the
    // unsigned try.
    if (const auto number = parseNumber<std::int64_t>(word)) return *number;
    return parseNumber<std::uint64_t>(word);
}

// The little of XML that property lists use. A document type is passed over and never read; one that declares
// anything is refused, and so is every entity but XML's own five.
class XmlReader {
public:
    XmlReader(std::string_view text, std::size_t valuesMax) : rest_(text), valuesLeft_(valuesMax) {}

    Result<Value> document() {
        take("\xEF\xBB\xBF");
        skipBetweenElements();
        if (take("<!DOCTYPE")) {
            const auto declaration = takeThrough(">");
            if (!declaration || declaration->find('[') != declaration->npos)
                return malformed("it declares a document type");
        }
        if (TRY(open()).name != "plist") return malformed("its root is no plist");
        Value root = TRY(value(0));
        if (!close("plist")) return malformed("its root does not end");
        skipBetweenElements();
        if (!rest_.empty()) return malformed("it goes on after its end");
        return root;
    }

private:
    struct Tag {
        std::string_view name;
        bool empty;
    };

    bool take(std::string_view expected) {
        if (!rest_.starts_with(expected)) return false;
        rest_.remove_prefix(expected.size());
        return true;
    }

    // Answers what stands before the end mark and moves past the mark. If there is none, rest_
    // stays where it is.
    std::optional<std::string_view> takeThrough(std::string_view end) {
        const std::size_t size = rest_.find(end);
        if (size == rest_.npos) return {};
        return std::exchange(rest_, rest_.substr(size + end.size())).substr(0, size);
    }

    void skipBetweenElements() {
        do rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n"), rest_.size()));
        while ((rest_.starts_with("<!--") && takeThrough("-->")) || (rest_.starts_with("<?") && takeThrough("?>")));
    }

    Result<Tag> open() {
        skipBetweenElements();
        const auto inside = take("<") ? takeThrough(">") : std::nullopt;
        if (!inside) return malformed("an element is missing");
        // The name ends at the first white space or slash, which drops attributes: plist
        // version="1.0" gives plist. For a closing tag the name is empty, and scalar() knows no
        // such kind.
        return Tag{inside->substr(0, inside->find_first_of(" \t\r\n/")), inside->ends_with('/')};
    }

    // Takes the closing tag only if its name fits and otherwise steps back to it. So callers can
    // use this as a loop's condition and then read the next element from the same place.
    bool close(std::string_view name) {
        skipBetweenElements();
        const std::string_view before = rest_;
        if (take("</") && trimmed(takeThrough(">").value_or("")) == name) return true;
        rest_ = before;
        return false;
    }

    Result<std::string> reference() {
        const std::string_view name = takeThrough(";").value_or("");
        for (const auto& [known, letter] : entities)
            if (name == known) return std::string(1, letter);
        if (!name.starts_with('#')) return malformed("it uses an entity");
        const bool hex = name.starts_with("#x");
        std::uint32_t point = 0;
        const char* end = name.data() + name.size();
        // from_chars() leaves point at 0 if there are no digits or the number overflows, so the
        // test for 0 refuses these too. For #x78 it starts at the 7 and gives 120, the letter x.
        if (std::from_chars(name.data() + 1 + hex, end, point, hex ? 16 : 10).ptr != end || point == 0)
            return malformed("a character's number is damaged");
        return toUtf8(std::u32string(1, point));
    }

    Result<std::string> content(Tag tag) {
        std::string text;
        // Each round uses up some text or fails, so this ends. The tag's own flag stops it: set
        // from the start for an element without content, otherwise by its closing tag. Another
        // element inside is an error.
        while (!tag.empty) {
            const std::size_t plain = std::min(rest_.find_first_of("<&"), rest_.size());
            text += std::exchange(rest_, rest_.substr(plain)).substr(0, plain);
            if (take("&")) {
                text += TRY(reference());
            } else if (take("<![CDATA[")) {
                const auto raw = takeThrough("]]>");
                if (!raw) return malformed("a raw text does not end");
                text += *raw;
            } else if (take("<!--")) {
                if (!takeThrough("-->")) return malformed("a comment does not end");
            } else if (!(tag.empty = close(tag.name))) {
                return malformed("an element does not end");
            }
        }
        return text;
    }

    Result<Tag> openValue() {
        // Keys pass through here too, so both forms count alike. An element cannot be named twice
        // as in the binary form, so the text's own length bounds the rest.
        if (valuesLeft_-- == 0) return tooManyValues();
        return open();
    }

    Result<Value> value(int depth) {
        const Tag tag = TRY(openValue());
        if (tag.name != "array" && tag.name != "dict") {
            auto read = scalar(tag.name, TRY(content(tag)));
            if (!read) return malformed("a value is damaged");
            return std::move(*read);
        }
        // Checked before going down, so valueDepthMax bounds the recursion however many arrays are
        // opened.
        if (depth >= valueDepthMax) return malformed("it nests too deep");
        if (tag.name == "array") {
            Array elements;
            while (!tag.empty && !close(tag.name)) elements.push_back(TRY(value(depth + 1)));
            return elements;
        }
        std::vector<Entry> entries;
        // A text that breaks off ends this too: close() finds nothing, and then opening the key
        // fails.
        while (!tag.empty && !close(tag.name)) {
            const Tag keyTag = TRY(openValue());
            if (keyTag.name != "key") return malformed("a key is missing");
            const std::string key = TRY(content(keyTag));
            entries.emplace_back(key, TRY(value(depth + 1)));
        }
        return Dictionary(std::move(entries));
    }

    // A view into the caller's text, as are the names in Tag, so that text must outlive the
    // reader.
    std::string_view rest_;
    std::size_t valuesLeft_;
};

}  // namespace

Result<Bytes> writeXml(const Value& value) {
    std::string out = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<plist version=\"1.0\">\n";
    TRY(write(value, "", out));
    return toBytes(out + "</plist>\n");
}

Result<Value> readXml(std::string_view text, std::size_t valuesMax) {
    // One check is enough: the text is later cut at ASCII characters, which never lie inside a
    // longer UTF-8 letter, so the parts stay valid.
    if (!isUtf8(text)) return malformed("it is not UTF-8");
    return XmlReader(text, valuesMax).document();
}

}  // namespace plist
