#include "tools/cli/Rows.h"

#include <sys/ioctl.h>
#include <unistd.h>

#include "platform/values/Text.h"

std::vector<std::string> rowsOf(std::string_view line, std::size_t columns) {
    constexpr std::u32string_view indent = U"    ";
    if (columns == 0) columns = 80;  // a terminal that doesn't tell
    std::vector<std::string> rows;
    std::u32string rest = toCodePoints(withoutControlCharacters(line));
    for (std::size_t next = 0, used = 0; next < rest.size(); ++next) {
        used += rest[next] < 0x80 ? 1 : 2;  // it may be a wide one
        if (used <= columns || next <= indent.size()) continue;
        const std::size_t blank = rest.rfind(U' ', next), end = blank > indent.size() && blank < next ? blank : next;
        rows.push_back(toUtf8(rest.substr(0, end)));
        rest.replace(0, end, indent);
        next = indent.size() - 1;
        used = indent.size();
    }
    rows.push_back(toUtf8(rest));
    return rows;
}

std::vector<std::string> rowsOf(std::string_view line) {
    winsize size{};
    const bool isTerminal = ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0;
    return isTerminal ? rowsOf(line, size.ws_col) : std::vector{std::string(line)};
}
