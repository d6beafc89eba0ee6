#include "DemoApp/SDAItemSource.h"

#include "platform/urls/Urls.h"

SharedItem SDAItemSource::shareSheetPlaceholderItem() const {
    return std::holds_alternative<std::monostate>(content) ? std::string() : content;
}

std::string SDAItemSource::attachmentNameForActivityType(std::string_view) const {
    const auto* url = std::get_if<ItemURL>(&content);
    return url ? pathOfFileURL(url->text).value_or(url->text).filename().native() : name;
}
