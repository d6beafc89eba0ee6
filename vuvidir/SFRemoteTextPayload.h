#pragma once

#include "platform/textinput/RemoteTextInputSystemDataPayload.h"

// Text-input data is the dictionary in which a payload travels: {"version", "data"}.
struct SFRTIDataPayload {
    std::uint64_t version = RemoteTextInputSystemDataPayload::currentVersion;
    Dictionary data;

    std::optional<RemoteTextInputSystemDataPayload> systemPayload() const {
        return RemoteTextInputSystemDataPayload::payloadWithData(data, version);
    }
};

std::optional<SFRTIDataPayload> SFRTIDataPayloadForData(const Dictionary& data);  // does not look inside
Dictionary SFTextInputDataForRTIDataPayload(const SFRTIDataPayload& payload);
SFRTIDataPayload SFRemoteTextInputPayloadFromLegacyAPI(TextOperation operation, std::string text = {});
std::optional<std::string> SFFullTextFromRTIDataPayload(const SFRTIDataPayload& payload);

// Both steps at once, each way.
std::optional<RemoteTextInputSystemDataPayload> SFSystemPayloadForData(const Dictionary& data);
Dictionary SFTextInputDataForSystemPayload(const RemoteTextInputSystemDataPayload& payload);

std::string SFTextInputDataLogString(const Dictionary& data);  // kinds and sizes, never a text

// What a keyboard must know of the far field.
struct SFRemoteTextSessionInfo : TextFieldTraits {
    std::optional<std::string> text;  // nothing: keep what you have

    static std::optional<SFRemoteTextSessionInfo> withRTIPayload(const SFRTIDataPayload& payload);  // of a state
    Dictionary dictionaryRepresentation() const;                                                    // without the text

    static void fields(auto& info, auto field) {
        TextFieldTraits::fields(info, field);
        field("text", info.text);
    }
};
