// Whatever a peer sends as text-input data, a payload that is taken from it keeps its bounds and reads the same once it
// is written out again, and a backspace cuts its text between two characters.
#include <functional>

#include "platform/textinput/Graphemes.h"
#include "platform/values/Check.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"
#include "vuvidir/SFRemoteTextPayload.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    const Result<Dictionary> data = json::readDictionary(asText({bytes, size}));
    if (!data) return 0;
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
    if (!payload) return 0;
    const Dictionary written = SFTextInputDataForSystemPayload(*payload);
    CHECK(SFTextInputDataForSystemPayload(SFSystemPayloadForData(written).value()) == written);

    const std::string text = payload->edit ? payload->edit->text : payload->state->text.value_or("");
    const std::string_view rest = withoutLastGrapheme(text);
    CHECK(text.size() <= fieldTextSizeMax && isUtf8(rest) && (text.empty() || rest.size() < text.size()));
    return 0;
}
