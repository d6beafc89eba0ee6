#pragma once

#include "platform/kondu/Connection.h"
#include "platform/textinput/FieldProtocol.h"

namespace textinput {

// An app's text field. Its text lies here and nowhere else. From focus() until its end it takes keys and edits, also
// after a restart of the service; an edit that would take the text beyond its bound changes nothing. Lives on its
// queue. The handlers must not destroy it.
class TextField : private FieldEvents {
public:
    TextField(std::shared_ptr<Queue> queue, TextFieldTraits traits);
    ~TextField() override;

    std::function<void(const std::string& text)> changed;
    Task returnPressed;
    std::function<void(const KeyEvent&)> keyReceived;
    std::function<void(const UnicodeEvent&)> unicodeReceived;
    Task refused;  // the service is not there, the program lacks its entitlement, or a trait is too long

    void focus();
    const std::string& text() const { return *state_.text; }
    void setText(std::string text) { edit({TextOperation::set, std::move(text)}); }

private:
    void key(KeyEvent event) override;
    void unicode(UnicodeEvent event) override;
    void edit(TextEdit edit) override;
    void refuse() override;
    std::string textAfter(const TextEdit& edit) const;
    void report() { connection_->remote<FieldRequests>()->stateChanged(state_); }

    const std::shared_ptr<kondu::Connection> connection_;
    TextFieldState state_;
    Lifetime lifetime_;
};

}  // namespace textinput
