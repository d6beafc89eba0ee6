#include "vuvidir/SFRemoteTextPayload.h"

#include "platform/log/Log.h"
#include "platform/values/RecordFields.h"

std::optional<SFRTIDataPayload> SFRTIDataPayloadForData(const Dictionary& data) {
    const auto version = data.at("version").to<std::uint64_t>();
    const Dictionary* inner = data.find<Dictionary>("data");
    if (!version || !inner) return {};
    return SFRTIDataPayload{*version, *inner};
}

Dictionary SFTextInputDataForRTIDataPayload(const SFRTIDataPayload& payload) {
    return {{"version", payload.version}, {"data", payload.data}};
}

SFRTIDataPayload SFRemoteTextInputPayloadFromLegacyAPI(TextOperation operation, std::string text) {
    return {.data = RemoteTextInputSystemDataPayload{.edit = TextEdit{operation, std::move(text)}}.data()};
}

std::optional<std::string> SFFullTextFromRTIDataPayload(const SFRTIDataPayload& payload) {
    auto info = SFRemoteTextSessionInfo::withRTIPayload(payload);
    return info ? std::move(info->text) : std::nullopt;
}

std::optional<RemoteTextInputSystemDataPayload> SFSystemPayloadForData(const Dictionary& data) {
    const auto payload = SFRTIDataPayloadForData(data);
    return payload ? payload->systemPayload() : std::nullopt;
}

Dictionary SFTextInputDataForSystemPayload(const RemoteTextInputSystemDataPayload& payload) {
    return SFTextInputDataForRTIDataPayload({.data = payload.data()});
}

std::string SFTextInputDataLogString(const Dictionary& data) {
    const auto payload = SFSystemPayloadForData(data);
    if (!payload) return "no payload";
    if (const auto& edit = payload->edit)
        return formatText("edit %d, opcode %d, %d bytes", edit->mark.number, edit->operation, edit->text.size());
    constexpr const char* phases[] = {"", "begun", "changed", "ended"};
    const TextFieldState& state = *payload->state;
    return formatText("field %s, %d bytes", phases[static_cast<int>(state.phase)], state.text ? state.text->size() : 0);
}

std::optional<SFRemoteTextSessionInfo> SFRemoteTextSessionInfo::withRTIPayload(const SFRTIDataPayload& payload) {
    auto system = payload.systemPayload();
    if (!system || !system->state) return {};
    return SFRemoteTextSessionInfo{std::move(system->state->documentTraits), std::move(system->state->text)};
}

Dictionary SFRemoteTextSessionInfo::dictionaryRepresentation() const {
    return recordFields::encode(static_cast<const TextFieldTraits&>(*this));
}
