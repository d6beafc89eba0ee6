#include "Daemon/setup-agents/remote/KeyInjector.h"

#include "Daemon/setup-agents/remote/ControlMessages.h"
#include "Daemon/setup-agents/remote/SDSharedRemoteTextInputClient.h"
#include "platform/textinput/Graphemes.h"
#include "platform/values/Text.h"
#include "vuvidir/Errors.h"

namespace {

constexpr Duration timeForClear = 10ms;
constexpr std::int64_t statusNoUtf8 = -6732;

}  // namespace

void KeyInjector::clearText() {
    interactionLog.debug("Clear text");
    currentText.clear();
    hidSendKeyboardEvent(textinput::usageClear);
}

void KeyInjector::commitText() {
    interactionLog.debug("Commit text");
    hidSendKeyboardEvent(textinput::usageReturn);
}

void KeyInjector::deleteTextBackward() {
    interactionLog.debug("Backspace");
    currentText.resize(withoutLastGrapheme(currentText).size());
    hidSendKeyboardEvent(textinput::usageBackspace);
}

void KeyInjector::insertText(const std::string& text) {
    interactionLog.debug("Insert text");
    if (currentText.size() + text.size() <= fieldTextSizeMax) currentText += text;
    hidSendText(text);
}

void KeyInjector::setText(const std::string& text) {
    interactionLog.debug("Set text");
    currentText = text;
    hidSendKeyboardEvent(textinput::usageClear);
    if (textinput::FieldService* hid = textClient_.hidClient()) hid->pause(timeForClear);
    hidSendText(text);
}

void KeyInjector::hidSendKeyboardEvent(std::uint32_t usage) {
    textinput::FieldService* hid = textClient_.hidClient();
    const auto send = [&](bool down) { return hid->sendKey(textinput::usagePageKeyboard, usage, down); };
    if (!hid || !send(true) || !send(false))
        interactionLog.error("### Send keyboard event failed: %d", hid ? kSFStatusNoResources : kSFStatusNoConnection);
}

void KeyInjector::hidSendText(const std::string& text) {
    textinput::FieldService* hid = textClient_.hidClient();
    const std::int64_t status = !hid                      ? kSFStatusNoConnection
                                : !isUtf8(text)           ? statusNoUtf8
                                : !hid->sendUnicode(text) ? kSFStatusNoResources
                                                          : std::int64_t{0};
    if (status != 0) interactionLog.error("### Send text failed: %d", status);
}
