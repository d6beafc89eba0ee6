#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

struct Error;

// From 10, the most verbose, to 90, the most severe.
namespace logLevel {
inline constexpr int verbose = 10, debug = 20, info = 30, notice = 40, warning = 50, error = 60, fault = 90;
}

// One argument of a log line, borrowed for the call. It is a number, a boolean, an enum, a pointer, a text, an Error,
// anything with description(), text() or native(), or an optional or smart pointer to one of these.
class LogArgument {
public:
    template <class T>
    LogArgument(const T& value)
        : value_(&value), show_([](const void* erased, const Conversion& conversion) {
              return show(*static_cast<const T*>(erased), conversion);
          }) {}

    struct Conversion {
        std::string_view flags;  // with width and precision
        char letter;
        bool showsNumbers, showsTexts;
    };
    std::string text(const Conversion& conversion) const { return show_(value_, conversion); }

private:
    static std::string showSigned(long long number, std::size_t size, const Conversion& conversion);
    static std::string showUnsigned(unsigned long long number, const Conversion& conversion);
    static std::string showReal(double number, const Conversion& conversion);
    static std::string showFlag(bool flag, const Conversion& conversion);
    static std::string showText(std::string_view text, const Conversion& conversion);
    static std::string show(const Error& error, const Conversion& conversion);

    template <class T>
    static std::string show(const T& value, const Conversion& conversion) {
        if constexpr (std::same_as<T, bool>) {
            return showFlag(value, conversion);
        } else if constexpr (std::is_enum_v<T> || std::signed_integral<T>) {
            return showSigned(static_cast<long long>(value), sizeof(T), conversion);
        } else if constexpr (std::unsigned_integral<T>) {
            return showUnsigned(value, conversion);
        } else if constexpr (std::floating_point<T>) {
            return showReal(value, conversion);
        } else if constexpr (std::convertible_to<T, std::string_view>) {
            if constexpr (std::is_pointer_v<T>)
                if (!value) return "(null)";
            return showText(value, conversion);
        } else if constexpr (std::is_pointer_v<T>) {
            return showUnsigned(reinterpret_cast<std::uintptr_t>(value), conversion);
        } else if constexpr (requires { value.description(); }) {
            return showText(conversion.showsTexts ? value.description() : "", conversion);
        } else if constexpr (requires { value.text(); }) {
            return showText(value.text(), conversion);
        } else if constexpr (requires { value.native(); }) {
            return showText(value.native(), conversion);
        } else {
            return value ? show(*value, conversion) : "(null)";
        }
    }

    const void* value_;
    std::string (*show_)(const void*, const Conversion&);
};

// A log handle or category: `constexpr Log flicket_log{"flicket"};`. Lines go to the running program's LogSink, and
// off the queues to standard error. For any thread.
//
// Formats are printf's, but each argument is shown by its own type, so "%@", "%s" and "%d" all take anything.
// Texts and objects appear as "<private>" unless marked "%{public}@"; numbers are shown unless marked "%{private}d";
// of an unmarked Error only domain and code are shown.
struct Log {
    std::string_view category;

    void write(int level, std::string_view format, std::initializer_list<LogArgument> arguments) const;

    void debug(std::string_view format, const auto&... arguments) const {
        write(logLevel::debug, format, {arguments...});
    }
    void info(std::string_view format, const auto&... arguments) const {
        write(logLevel::info, format, {arguments...});
    }
    void notice(std::string_view format, const auto&... arguments) const {
        write(logLevel::notice, format, {arguments...});
    }
    void warning(std::string_view format, const auto&... arguments) const {
        write(logLevel::warning, format, {arguments...});
    }
    void error(std::string_view format, const auto&... arguments) const {
        write(logLevel::error, format, {arguments...});
    }
    void fault(std::string_view format, const auto&... arguments) const {
        write(logLevel::fault, format, {arguments...});
    }
};

void logPrint(const Log& category, int level, std::string_view format, const auto&... arguments) {
    category.write(level, format, {arguments...});
}

// The same formats for a text of the program's own, such as a state dump: only what is marked private is hidden.
std::string formatArguments(std::string_view format, std::initializer_list<LogArgument> arguments);
std::string formatText(std::string_view format, const auto&... arguments) {
    return formatArguments(format, {arguments...});
}
