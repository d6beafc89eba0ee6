/*
 * Builds the elements of a page from a property file and checks each key and value on the way.
 * PageReader goes from the top level through sections into elements, and readElement and
 * readProperty call each other for nested children. Tables of words say what each kind of element
 * may have. The first fault ends the reading and travels up through TRY, by which time the page
 * may be partly filled, so a caller should not show it.
 */
#include "platform/ui/PageFile.h"

#include <algorithm>
#include <set>

#include "platform/ui/Bundle.h"
#include "platform/ui/Node.h"
#include "platform/values/Text.h"

namespace ui {
namespace {

// What a file may say of an element, beside its kind, outlets, action, "hidden" and "label".
struct ElementKind {
    // Keys and parts are lists of words with a blank between them, as isAmong reads them.
    std::string_view name, keys, parts;
};
// A key that is missing here and in commonKeys is refused for that kind. A new key also needs a
// branch in readProperty, or it is accepted without effect.
constexpr ElementKind elementKinds[] = {
    {"title", "text"},
    {"text", "text style"},
    {"image", "name style"},
    {"button", "text name style disabled"},
    {"link", "text disabled"},
    {"disc", "text detail disabled"},
    {"progress", "text", "spinner"},
    {"film", ""},
    {"bar", ""},
    {"picker", ""},
    {"scanner", ""},
    {"field", "placeholder secure digits length"},
    {"code", "secure digits length"},
    {"gauge", "name", "level shell charge percent"},
    {"item", "name text detail", "icon detail"},
    {"row", "children style"},
    {"column", "children style"},
    {"overlay", "children"},
    {"close", "disabled"},
};
constexpr std::string_view commonKeys = "kind outlet parts action hidden label";
// These decide how a value is checked and stored; whether a kind may have the key at all is
// decided above.
constexpr std::string_view textKeys = "text detail placeholder label", flagKeys = "hidden disabled secure digits";
constexpr std::string_view elementStyles = "quiet small large strong leading plain panel unmirrored";
constexpr std::string_view pageStyles = "card full notification pill";

bool isAmong(std::string_view words, std::string_view word) {
    // Compares whole words, so "tex" is not among "text style". An empty word is refused first,
    // whatever split makes of an empty list.
    return !word.empty() && std::ranges::count(split(words, ' '), word);
}

std::string quoted(const std::string& word) { return '"' + word + '"'; }

// Reads one file. It holds references to the path and the callbacks, which must outlive it, and
// gathers outlet names over the whole page, so a second page needs a new reader.
class PageReader {
public:
    PageReader(const Path& file, const PageReferences& references) : file_(file), references_(references) {}

    Result<void> read(Page& page) {
        const Dictionary top = TRY(readResourceFile(file_));
        // Unknown keys are refused before anything is added, so a misspelt section is reported and
        // not left out in silence.
        for (const auto& [key, value] : top)
            if (!isAmong("content buttons close constraints style", key)) return fault("a page has no " + quoted(key));
        // Content is read before buttons, whatever their order in the file. A section that the
        // file leaves out is not made here.
        for (const char* section : {screen::kinds::content, screen::kinds::buttons})
            if (top.contains(section)) TRY(readChildren(top.at(section), page.section(section)));
        if (top.contains(screen::kinds::close))
            page.view().addSubview(TRY(readElement(top.at(screen::kinds::close), screen::kinds::close)));
        if (top.contains("style")) page.view().set("style", TRY(oneOf(pageStyles, top.at("style"))));
        if (top.contains("constraints")) TRY(readConstraints(top.at("constraints"), page));
        return {};
    }

private:
    Error fault(const std::string& reason) const { return resourceError(file_, reason); }

    Result<std::string> textOf(const std::string& key, const Value& value) const {
        if (const auto* text = value.as<std::string>(); text && !text->empty()) return *text;
        return fault(quoted(key) + " must be a text");
    }

    Result<std::string> oneOf(std::string_view styles, const Value& value) const {
        // Several styles may stand together, as in "small strong". Each word is checked, and the
        // text is then returned whole.
        for (const std::string& word : split(TRY(textOf("style", value)), ' '))
            if (!isAmong(styles, word)) return fault("there is no style " + quoted(word));
        return *value.as<std::string>();
    }

    Result<std::string> newOutlet(const Value& value) {
        const std::string name = TRY(textOf("outlet", value));
        // Elements and parts share one set of names, because Page::outlet looks for both by the
        // same name.
        if (!outlets_.insert(name).second) return fault("the outlet " + quoted(name) + " is there twice");
        return name;
    }

    Result<void> readConstraints(const Value& constraints, const Page& page) const {
        if (!constraints.as<Dictionary>()) return fault("\"constraints\" must be an object");
        for (const auto& [name, value] : *constraints.as<Dictionary>()) {
            if (!value.to<double>()) return fault("the constraint " + quoted(name) + " must be a number or a switch");
            // A switch sets nothing but whether the constraint is active. A number such as 12
            // makes it active and, in the next line, also becomes its constant.
            page.view().set(name + ".active", value != false);
            if (!value.as<bool>()) Constraint(page, name).setConstant(*value.to<double>());
        }
        return {};
    }

    Result<void> readChildren(const Value& list, const View& parent) {
        if (!list.as<Array>()) return fault("the elements of a " + parent.node()->kind + " must be a list");
        // Each child is added once it has been read with all below it, in the order of the list.
        for (const Value& child : *list.as<Array>()) parent.addSubview(TRY(readElement(child)));
        return {};
    }

    Result<View> readElement(const Value& value, const char* impliedKind = "") {
        const Dictionary* said = value.as<Dictionary>();
        if (!said) return fault("an element must be an object");
        // A "kind" in the element goes before the implied one. With neither, the name is empty and
        // is refused below.
        const std::string name = said->get("kind", impliedKind);
        const ElementKind* kind = std::ranges::find(elementKinds, name, &ElementKind::name);
        if (kind == std::end(elementKinds)) return fault("there is no kind " + quoted(name));

        const View view = View::make(name);
        for (const auto& [key, each] : *said) {
            // Checked here for both tables, so readProperty can go by the key alone.
            if (!isAmong(commonKeys, key) && !isAmong(kind->keys, key)) return fault(name + " has no " + quoted(key));
            TRY(readProperty(*kind, view, key, each));
        }
        return view;
    }

    // Each branch checks the type of its value before storing it. The key "kind" passes through
    // all of them without effect, as readElement has used it already.
    Result<void> readProperty(const ElementKind& kind, const View& view, const std::string& key, const Value& value) {
        if (isAmong(textKeys, key)) {
            // The file holds a key, not the text itself; what the callback returns is what the
            // element gets.
            view.set(key, references_.text(TRY(textOf(key, value))));
        } else if (isAmong(flagKeys, key)) {
            if (!value.as<bool>()) return fault(quoted(key) + " must be true or false");
            view.set(key, value);
        } else if (key == "name") {
            view.set(key, TRY(textOf(key, value)));
            // The callback for images may be left out, as Pagebook::load does; the one for texts
            // is called without a check.
            if (references_.image) references_.image(*value.as<std::string>());
        } else if (key == "length") {
            // A value that is no number counts as 0 and is refused like one, so the smallest
            // length is 1.
            if (value.to<int>().value_or(0) < 1) return fault("\"length\" must be a number of characters");
            view.set(key, value);
        } else if (key == "style") {
            view.set(key, TRY(oneOf(elementStyles, value)));
        } else if (key == "action") {
            view.setAction(TRY(textOf(key, value)));
        } else if (key == "children") {
            TRY(readChildren(value, view));
        } else if (key == "outlet") {
            // A single name is treated as a list of one, so "a" and ["a"] give the same outlets.
            for (const Value& outlet : value.to<Array>().value_or(Array{value}))
                view.node()->outlets.push_back(TRY(newOutlet(outlet)));
        } else if (key == "parts") {
            if (!value.as<Dictionary>()) return fault("\"parts\" must be an object");
            for (const auto& [part, outlet] : *value.as<Dictionary>()) {
                if (!isAmong(kind.parts, part)) return fault(std::string(kind.name) + " has no part " + quoted(part));
                // The file maps part to outlet, but the node keeps it the other way round: "icon":
                // "badge" is stored as "badge" to "icon", since outlets are what is looked up.
                view.node()->parts[TRY(newOutlet(outlet))] = part;
            }
        }
        return {};
    }

    const Path& file_;
    const PageReferences& references_;
    std::set<std::string> outlets_;
};

}  // namespace

Result<void> readPageFile(const Path& file, Page& page, const PageReferences& references) {
    return PageReader(file, references).read(page);
}

}  // namespace ui
