/*
 * Holds a field's text and reports the whole state to the service. Keys, typed text, remote edits
 * and setText() all end in edit(), which notes the typist's mark, works out the new text, tells
 * the app and then reports. focus() opens the connection and sends the first state.
 */
#include "platform/textinput/TextField.h"

#include "platform/textinput/Graphemes.h"

namespace textinput {

TextField::TextField(std::shared_ptr<Queue> queue, TextFieldTraits traits)
    : connection_(kondu::Connection::toService(FieldRequests::service, std::move(queue))),
      state_{.text = "", .documentTraits = std::move(traits)} {}

TextField::~TextField() { connection_->invalidate(); }

void TextField::focus() {
    // This pointer has no owner behind it: the connection can call the field but not keep it alive
    // or delete it. The destructor therefore invalidates the connection.
    connection_->exportObject<FieldEvents>(std::shared_ptr<FieldEvents>(std::shared_ptr<void>(), this));
    connection_->interrupted = lifetime_.guard([this] { report(); });
    connection_->invalidated = lifetime_.guard([this] {
        if (refused) refused();
    });
    connection_->resume();
    report();
}

void TextField::refuse() { connection_->invalidate(); }

void TextField::key(KeyEvent event) {
    if (keyReceived) keyReceived(event);
    // A key acts when it goes down; its release reaches keyReceived and stops here. The edits made
    // below have mark number 0, so a backspace in an empty field reports nothing.
    if (!event.down || event.usagePage != usagePageKeyboard) return;
    if (event.usage == usageReturn) edit({TextOperation::commit});
    if (event.usage == usageBackspace) edit({TextOperation::backspace});
    if (event.usage == usageClear) edit({TextOperation::clear});
}

void TextField::unicode(UnicodeEvent event) {
    if (unicodeReceived) unicodeReceived(event);
    edit({TextOperation::insert, std::move(event.text)});
}

// A counted edit is acknowledged although it changes nothing, since its typist waits for that.
void TextField::edit(TextEdit edit) {
    if (!edit.isValid()) return;
    if (edit.mark.number != 0) {
        // The typist's old mark goes and the new one joins at the end, which keeps the list
        // ordered by latest edit. With 16 typists listed, a seventeenth pushes out the one that
        // has been quiet longest.
        std::erase_if(state_.applied, [&](const TextEditMark& mark) { return mark.typist == edit.mark.typist; });
        if (state_.applied.size() == fieldTypistsMax) state_.applied.erase(state_.applied.begin());
        state_.applied.push_back(edit.mark);
    }
    std::string next = textAfter(edit);
    // An insert can be valid by itself and still be too much: one byte more on a text of 65536
    // leaves the text as it was, though a counted edit is still reported.
    const bool changes = next != text() && next.size() <= fieldTextSizeMax;
    if (changes) state_.text = std::move(next);
    if (changes && changed) changed(text());
    if (changes || edit.mark.number != 0) report();
    if (edit.operation == TextOperation::commit && returnPressed) returnPressed();
}

std::string TextField::textAfter(const TextEdit& edit) const {
    switch (edit.operation) {
        case TextOperation::clear: return "";
        case TextOperation::backspace: return std::string(withoutLastGrapheme(text()));
        case TextOperation::insert: return text() + edit.text;
        case TextOperation::set: return edit.text;
        default: return text();
    }
}

}  // namespace textinput
