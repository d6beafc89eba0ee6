// Whatever a peer sends as text-input data, a payload that is taken from it keeps its bounds and reads the same once it
// is written out again, and a backspace cuts its text between two characters.
#include <functional>

#include "platform/textinput/Graphemes.h"
#include "platform/values/Check.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "tests/fuzz/Readers.h"
#include "vuvidir/SFRemoteTextPayload.h"

namespace {

void readPayload(ByteView bytes) {
    const Result<Dictionary> data = json::readDictionary(asText(bytes));
    if (!data) return;
    Dictionary whole = *data;
    // JSON has no identifiers, so every text that spells one becomes one.
    const std::function<void(Value&)> findIdentifiers = [&](Value& value) {
        if (auto* entries = value.as<Dictionary>())
            for (const Entry& entry : *entries) findIdentifiers(entry.value);
        else if (auto* elements = value.as<Array>())
            for (Value& element : *elements) findIdentifiers(element);
        else if (const auto identifier = Uuid::parse(value.to<std::string>().value_or("")))
            value = *identifier;
    };
    findIdentifiers(whole["data"]);

    CHECK(SFTextInputDataLogString(whole).size() < 80);
    const auto payload = SFSystemPayloadForData(whole);
    if (!payload) return;
    const Dictionary written = SFTextInputDataForSystemPayload(*payload);
    CHECK(SFTextInputDataForSystemPayload(SFSystemPayloadForData(written).value()) == written);

    const std::string text = payload->edit ? payload->edit->text : payload->state->text.value_or("");
    const std::string_view rest = withoutLastGrapheme(text);
    CHECK(text.size() <= fieldTextSizeMax && isUtf8(rest) && (text.empty() || rest.size() < text.size()));
}

}  // namespace

std::vector<Reader> readers() {
    const char* edit = R"({"version": 1, "data": {"edit": {"operation": 4, "text": "Zoë👍🏽",
        "mark": {"typist": "00000000-0000-0000-0000-000000000001", "number": 1}}}})";
    const char* state =
        R"({"version": 1, "data": {"state": {"phase": 2, "focus": "00000000-0000-0000-0000-000000000002",
        "text": "🇩🇪", "traits": {"prompt": "a", "title": "b", "keyboardType": 0, "returnKeyType": 0, "secure": true},
        "applied": [{"typist": "00000000-0000-0000-0000-000000000001", "number": 1}]}}})";
    return {{readPayload, {toBytes(edit), toBytes(state)}}};
}
