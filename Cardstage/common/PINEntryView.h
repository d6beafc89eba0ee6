#pragma once

#include "platform/ui/Page.h"

// The boxes of a code, on the outlet "pinEntryView". It keeps what is typed in upper case, and takes no more characters
// than it has boxes. A member of its page's controller; on the main queue.
class PINEntryView {
public:
    PINEntryView(ui::Page& page, std::size_t length, bool alphaNumeric);
    PINEntryView(const PINEntryView&) = delete;
    ~PINEntryView();

    std::string text() const { return text_; }
    void setText(const std::string& text);
    bool isFull() const;

    void insertText(const std::string& text);
    void deleteBackward();

    void becomeFirstResponder() { setDisabled(false); }
    void setDisabled(bool disabled);  // the keyboard goes, and comes back

    bool takesInput = true;   // without it the keyboard stays, and its keys do nothing
    Task textChangedHandler;  // after every change, also by setText()

private:
    void replaceText(std::string text);

    ui::Page& page_;
    const ui::TextField boxes_{page_, "pinEntryView"};
    const std::size_t length_;
    std::string text_;
};
