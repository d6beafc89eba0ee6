/*
 * Formats log messages itself, so that an argument can be shown or hidden by the mark in its
 * conversion, as in %{public}s. Log::write() drops messages below the level, expands the format
 * and hands the text to the program's sink, or to stderr without one. expand() takes the
 * conversions apart and asks the arguments for their text; these pick a printf conversion that
 * fits their type, even where the letter in the format does not.
 */
#include "platform/log/Log.h"

#include <cstdio>

#include "platform/log/LogSink.h"
#include "platform/queues/Program.h"
#include "platform/values/Error.h"

namespace {

constexpr std::string_view hidden = "<private>";
constexpr std::size_t textSizeMax = 16 << 10;  // a stranger's text can be as long as he likes

// Without a mark, markedPublic shows numbers and hides texts, while allButPrivate shows both. A
// {private} mark is overruled by all alone.
enum class Shown { markedPublic, allButPrivate, all };

template <class T>
std::string printed(std::string_view flags, std::string_view conversion, T value) {
    const std::string format = "%" + std::string(flags) + std::string(conversion);
    // The first call just measures. An error gives a negative size and so an empty text. The
    // string's own end has room for the terminating zero.
    std::string text(std::max(0, std::snprintf(nullptr, 0, format.c_str(), value)), '\0');
    std::snprintf(text.data(), text.size() + 1, format.c_str(), value);
    return text;
}

bool isOneOf(char letter, std::string_view letters) { return letters.find(letter) != letters.npos; }

std::string_view takeWhile(std::string_view& text, std::string_view letters) {
    const std::string_view taken = text.substr(0, text.find_first_not_of(letters));
    text.remove_prefix(taken.size());
    return taken;
}

std::string_view takeMark(std::string_view& text) {
    // Without a closing brace, npos + 1 is 0 and the mark is empty.
    const std::string_view mark = text.starts_with('{') ? text.substr(0, text.find('}') + 1) : "";
    text.remove_prefix(mark.size());
    return mark;
}

std::string expand(std::string_view format, std::initializer_list<LogArgument> arguments, Shown shown) {
    std::string text;
    const LogArgument* next = arguments.begin();
    for (std::size_t percent; (percent = format.find('%')) != format.npos;) {
        text += format.substr(0, percent);
        format.remove_prefix(percent + 1);
        const std::string_view mark = takeMark(format);
        const std::string_view flags = takeWhile(format, "#-+ .0123456789");
        // %{public}-5lld gives the mark {public}, the flags -5 and the letter d. The ll is
        // dropped, as the argument's own type decides the size.
        takeWhile(format, "hlqzjt");
        // A format that ends within a conversion loses just that conversion.
        if (format.empty()) break;
        const char letter = format[0];
        format.remove_prefix(1);

        const bool showsNumbers = shown == Shown::all || mark.find("private") == mark.npos;
        // A mark with both words hides, since showsTexts needs showsNumbers.
        const bool showsTexts = showsNumbers && (shown != Shown::markedPublic || mark.find("public") != mark.npos);
        if (letter == '%')
            text += '%';
        else
            text += next == arguments.end() ? "<missing>" : (next++)->text({flags, letter, showsNumbers, showsTexts});
    }
    return text += format;
}

}  // namespace

std::string LogArgument::showSigned(long long number, std::size_t size, const Conversion& conversion) {
    if (!conversion.showsNumbers) return std::string(hidden);
    // The shift comes before the &, and the mask cuts the sign extension down to the argument's
    // size: an int of -1 has 4 bytes, 64 - 32 = 32, and so prints ffffffff and not sixteen f. The
    // size has to be from 1 to 8.
    if (isOneOf(conversion.letter, "xXop")) return showUnsigned(number & ~0ull >> (64 - 8 * size), conversion);
    if (conversion.letter == 'c') return std::string(1, static_cast<char>(number));
    return printed(conversion.flags, "lld", number);
}

std::string LogArgument::showUnsigned(unsigned long long number, const Conversion& conversion) {
    if (!conversion.showsNumbers) return std::string(hidden);
    if (conversion.letter == 'p') return printed("#", "llx", number);
    return printed(conversion.flags, std::string("ll") + (isOneOf(conversion.letter, "xXo") ? conversion.letter : 'u'),
                   number);
}

std::string LogArgument::showReal(double number, const Conversion& conversion) {
    if (!conversion.showsNumbers) return std::string(hidden);
    return printed(conversion.flags, std::string(1, isOneOf(conversion.letter, "feE") ? conversion.letter : 'g'),
                   number);
}

std::string LogArgument::showFlag(bool flag, const Conversion& conversion) {
    // showUnsigned() also answers for a hidden flag; with %d a flag prints as 1 or 0.
    if (!conversion.showsNumbers || !isOneOf(conversion.letter, "s@")) return showUnsigned(flag, conversion);
    return flag ? "yes" : "no";
}

std::string LogArgument::showText(std::string_view text, const Conversion& conversion) {
    if (!conversion.showsTexts) return std::string(hidden);
    // printf needs a text that ends with a zero, which a string_view may lack, hence the copy.
    return conversion.flags.empty() ? std::string(text) : printed(conversion.flags, "s", std::string(text).c_str());
}

std::string LogArgument::show(const Error& error, const Conversion& conversion) {
    if (!conversion.showsNumbers) return std::string(hidden);
    // Where texts are hidden, the error is reduced to its domain and code.
    return (conversion.showsTexts ? error : Error{error.domain, error.code}).description();
}

void Log::write(int level, std::string_view format, std::initializer_list<LogArgument> arguments) const {
    const Program* program = Program::currentOrNull();
    const auto sink = program ? program->find<LogSink>() : nullptr;
    // Outside a program, or without a sink, errors and above still get out.
    if (level < (sink ? sink->options.levelMin : logLevel::error)) return;

    const LogOptions options = sink ? sink->options : LogOptions();
    const Shown shown = options.showsPrivate    ? Shown::all
                        : options.showsUnmarked ? Shown::allButPrivate
                                                : Shown::markedPublic;
    std::string text = expand(format, arguments, shown);
    if (text.size() > textSizeMax) text.replace(textSizeMax, text.npos, "...");
    while (text.ends_with('\n')) text.pop_back();
    if (sink)
        sink->write({program->engine.wallTime(), program->name, std::string(category), level, std::move(text)});
    else
        std::fprintf(stderr, "[%s] %s\n", std::string(category).c_str(), text.c_str());
}

std::string formatArguments(std::string_view format, std::initializer_list<LogArgument> arguments) {
    // Texts show without a mark here, but {private} still hides.
    return expand(format, arguments, Shown::allButPrivate);
}
