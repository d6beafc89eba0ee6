#pragma once

#include "platform/values/Value.h"

// What a keyboard and a text field that lie apart tell each other. Values; their texts are UTF-8.

inline constexpr std::size_t fieldTextSizeMax = 64 << 10, fieldLabelSizeMax = 1 << 10, fieldTypistsMax = 16;

enum class TextOperation : std::uint8_t {
    clear = 2,
    backspace = 3,
    insert = 4,
    set = 5,
    payload = 8,  // no edit: an event that carries a field's state
    commit = 9,
    startSession = 10,  // changes nothing, and asks for the state
};

// The place of an edit among those of one keyboard, from 1 on. 0: it is not counted.
struct TextEditMark {
    Uuid typist;
    std::uint64_t number = 0;

    static void fields(auto& mark, auto field) {
        field("typist", mark.typist);
        field("number", mark.number);
    }
};

struct TextEdit {
    TextOperation operation{};
    std::string text;  // of insert and set
    TextEditMark mark;

    bool isValid() const;
    static void fields(auto& edit, auto field) {
        field("operation", edit.operation);
        field("text", edit.text);
        field("mark", edit.mark);
    }
};

struct TextFieldTraits {
    static constexpr std::int64_t keyboardDefault = 0, keyboardNumberPad = 4;

    std::optional<std::string> prompt, title;
    std::int64_t keyboardType = keyboardDefault, returnKeyType = 0;
    bool secureTextEntry = false;

    static void fields(auto& traits, auto field) {
        field("prompt", traits.prompt);
        field("title", traits.title);
        field("keyboardType", traits.keyboardType);
        field("returnKeyType", traits.returnKeyType);
        field("secure", traits.secureTextEntry);
    }
};

struct TextFieldState {
    enum class Phase : std::uint8_t { begun = 1, changed, ended };

    Phase phase = Phase::ended;
    Uuid focus;                       // new each time that a field gets the focus
    std::optional<std::string> text;  // all of it; nothing: keep what you have
    TextFieldTraits documentTraits;
    std::vector<TextEditMark> applied;  // the last edit of each recent typist

    bool isValid() const;
    static void fields(auto& state, auto field) {
        field("phase", state.phase);
        field("focus", state.focus);
        field("text", state.text);
        field("traits", state.documentTraits);
        field("applied", state.applied);
    }
};

// One of the two.
struct RemoteTextInputSystemDataPayload {
    static constexpr std::uint64_t currentVersion = 1;

    std::optional<TextEdit> edit;
    std::optional<TextFieldState> state;

    // Safe for a stranger's data. Nothing: another version, a field that does not fit, or a text beyond its bound.
    static std::optional<RemoteTextInputSystemDataPayload> payloadWithData(const Dictionary& data,
                                                                           std::uint64_t version);
    Dictionary data() const;

    static void fields(auto& payload, auto field) {
        field("edit", payload.edit);
        field("state", payload.state);
    }
};
