#pragma once

#include <string>

class SDSharedRemoteTextInputClient;

// Types into the focused field as a hardware keyboard would. Lives on the client service's queue.
class KeyInjector {
public:
    explicit KeyInjector(SDSharedRemoteTextInputClient& textClient) : textClient_(textClient) {}

    void clearText();
    void commitText();
    void deleteTextBackward();
    void insertText(const std::string& text);
    void setText(const std::string& text);

    std::string currentText;  // what the field is believed to hold

private:
    void hidSendKeyboardEvent(std::uint32_t usage);
    void hidSendText(const std::string& text);

    SDSharedRemoteTextInputClient& textClient_;
};
