#pragma once

#include <string>
#include <string_view>

#include "platform/queues/Time.h"

namespace ui {

// Numbers and order as the user's language has them.
class Locale {
public:
    explicit Locale(std::string language) : language_(std::move(language)) {}
    static Locale current();  // by the fact `language`

    std::string languageCode() const;  // "ar" of "ar_EG"
    std::string englishName() const;   // "Arabic (Egypt)"
    bool isRightToLeft() const;
    std::string percent(double fraction) const;     // "80%"
    std::string duration(Duration duration) const;  // in its largest unit, rounded: "5 minutes"
    // As a file browser sorts names: without regard to case, and digits by their value.
    bool sortsBefore(std::string_view a, std::string_view b) const;

private:
    std::string language_;
};

// These are the same in every language.
std::string upperCased(std::string_view text);
std::string withoutLastCharacter(std::string_view text);  // with its accents

}  // namespace ui
