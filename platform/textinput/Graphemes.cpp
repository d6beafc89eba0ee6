/*
 * Steps through UTF-8 text once, noting where the latest grapheme cluster began, and returns a
 * view of what lies before it, in the caller's storage; empty text gives an empty view.
 */
#include "platform/textinput/Graphemes.h"

#include <utf8proc.h>

std::string_view withoutLastGrapheme(std::string_view text) {
    const auto* bytes = reinterpret_cast<const utf8proc_uint8_t*>(text.data());
    utf8proc_int32_t previous = 0, state = 0;
    std::size_t lastStart = 0;
    for (std::size_t at = 0; at < text.size();) {
        utf8proc_int32_t current = 0;
        const utf8proc_ssize_t size = utf8proc_iterate(bytes + at, text.size() - at, &current);
        // A malformed byte counts as one replacement character and one step, so the loop ends on
        // any input.
        if (size <= 0) current = U'\uFFFD';
        if (at > 0 && utf8proc_grapheme_break_stateful(previous, current, &state)) lastStart = at;
        previous = current;
        at += size > 0 ? size : 1;
    }
    return text.substr(0, lastStart);
}
