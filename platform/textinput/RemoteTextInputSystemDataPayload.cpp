/*
 * Checks the bounds of edits and field states, and turns payloads into dictionaries and back.
 * Decoding looks at the version, then at the shape, then at isValid() of the half that is there.
 * Encoding checks nothing, so a sender has to keep the bounds itself.
 */
#include "platform/textinput/RemoteTextInputSystemDataPayload.h"

#include "platform/kondu/Coder.h"
#include "platform/values/Text.h"

namespace {

using PayloadCoder = kondu::Coder<RemoteTextInputSystemDataPayload>;

bool fits(std::string_view text, std::size_t sizeMax) { return text.size() <= sizeMax && isUtf8(text); }

}  // namespace

bool TextEdit::isValid() const {
    switch (operation) {
        case TextOperation::insert:
        case TextOperation::set: return fits(text, fieldTextSizeMax);
        // These carry no text, so one that brings some is refused. TextOperation::payload falls to
        // the default, as it is no edit.
        case TextOperation::clear:
        case TextOperation::backspace:
        case TextOperation::commit:
        case TextOperation::startSession: return text.empty();
        default: return false;
    }
}

bool TextFieldState::isValid() const {
    return phase >= Phase::begun && phase <= Phase::ended && applied.size() <= fieldTypistsMax &&
           (!text || fits(*text, fieldTextSizeMax)) && fits(documentTraits.prompt.value_or(""), fieldLabelSizeMax) &&
           fits(documentTraits.title.value_or(""), fieldLabelSizeMax);
}

std::optional<RemoteTextInputSystemDataPayload> RemoteTextInputSystemDataPayload::payloadWithData(
    const Dictionary& data, std::uint64_t version) {
    if (version != currentVersion) return {};
    Value value = data;
    auto payload = PayloadCoder::decode(value, nullptr);
    // The two are equal when both halves are there or neither is; just one may be.
    if (!payload || payload->edit.has_value() == payload->state.has_value()) return {};
    return (payload->edit ? payload->edit->isValid() : payload->state->isValid()) ? std::move(payload) : std::nullopt;
}

Dictionary RemoteTextInputSystemDataPayload::data() const { return recordFields::encode(*this); }
