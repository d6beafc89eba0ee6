#include "tools/cli/Rows.h"

#include <sys/ioctl.h>

#include <algorithm>

#include "platform/values/Text.h"

void writeInRows(std::string_view text, std::FILE* output) {
    const std::size_t columns = terminalColumns(output);
    const std::string rows = columns > 0 ? inRows(text, columns) : std::string(text);
    std::fwrite(rows.data(), 1, rows.size(), output);
}

std::size_t terminalColumns(std::FILE* output) {
    winsize size{};
    if (ioctl(fileno(output), TIOCGWINSZ, &size) != 0) return 0;
    return size.ws_col > 0 ? size.ws_col : 80;  // not every terminal tells
}

std::string inRows(std::string_view text, std::size_t columns) {
    constexpr std::u32string_view indentation = U"\n  |";  // a shell runs no line that begins so
    constexpr std::size_t indented = indentation.size() - 1, tabMax = 8;
    std::u32string rows;
    std::size_t used = 0, blank = 0, usedBeforeBlank = 0;  // in this row; it breaks at its last blank, if it has one
    const std::u32string letters = toCodePoints(text);
    std::size_t wordEnd = 0;
    bool isWhole = false;  // a path to copy. Only at its line's end, or what follows would look like a new line
    for (std::size_t next = 0; next < letters.size(); ++next) {
        const char32_t letter = letters[next];
        if (next >= wordEnd) {
            wordEnd = std::min(letters.find_first_of(U" \t\n", next), letters.size());
            const bool isLast = wordEnd == letters.size() || letters[wordEnd] == U'\n';
            isWhole = isLast && std::all_of(letters.begin() + next, letters.begin() + wordEnd,
                                            [](char32_t each) { return each < 0x80; });
        }
        const std::size_t width = letter == U'\n' ? 0 : letter == U'\t' ? tabMax : letter < 0x80 ? 1 : 2;  // at most
        if (letter == U' ' && used > indented) {
            blank = rows.size();
            usedBeforeBlank = used;
        }
        while (used > indented && used + width > columns && (blank > 0 || !isWhole)) {
            rows.insert(blank > 0 ? blank : rows.size(), indentation);
            used = indented + (blank > 0 ? used - usedBeforeBlank : 0);
            blank = 0;
        }
        rows += letter;
        used += width;
        if (letter == U'\n') used = blank = 0;
    }
    return toUtf8(rows);
}
