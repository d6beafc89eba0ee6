#pragma once

#include <variant>

#include "platform/media/Image.h"

struct ItemURL {
    std::string text;
};

struct AttributedString {
    struct Run {
        std::size_t start, length;
        std::string attribute, value;
    };

    std::string text;
    std::vector<Run> runs;
};

// Styled text, data, text, or a file or link; or nothing.
using SharedItem = std::variant<std::monostate, AttributedString, Bytes, std::string, ItemURL>;

inline constexpr std::string_view ActivityTypeFlicket = "com.velmar.activity.Flicket";

// What a share sheet asks an app about one item.
struct ShareSheetItemSource {
    virtual ~ShareSheetItemSource() = default;

    virtual SharedItem shareSheetPlaceholderItem() const = 0;
    virtual SharedItem itemForActivityType(std::string_view activity) const = 0;
    virtual std::string subjectForActivityType(std::string_view activity) const = 0;
    virtual std::string dataTypeIdentifierForActivityType(std::string_view activity) const = 0;
    virtual std::optional<Image> thumbnailImageForActivityType(std::string_view activity, int suggestedSize) const = 0;
    virtual std::string attachmentNameForActivityType(std::string_view activity) const = 0;
};

// One demonstration item, and its share of a fake transfer.
struct SDAItemSource final : ShareSheetItemSource {
    explicit SDAItemSource(SharedItem content, std::optional<Image> previewImage = {}, std::string subject = {})
        : content(std::move(content)), previewImage(std::move(previewImage)), subject(std::move(subject)) {}

    SharedItem shareSheetPlaceholderItem() const override;
    SharedItem itemForActivityType(std::string_view) const override { return content; }
    std::string subjectForActivityType(std::string_view) const override { return subject; }
    std::string dataTypeIdentifierForActivityType(std::string_view) const override { return dataTypeID; }
    std::optional<Image> thumbnailImageForActivityType(std::string_view, int) const override { return previewImage; }
    std::string attachmentNameForActivityType(std::string_view) const override;

    SharedItem content;
    std::optional<Image> previewImage;
    std::string subject;
    std::string name, dataTypeID;  // of data

    std::string fakeBundleID;
    std::int64_t fakeBytes = 0;
    float fakeDuration = 0;  // seconds
};
