#pragma once

#include "platform/ui/View.h"

// Further properties of views, as handles: `SFUIViewExtensions well{page, "pinWell1"}`, or `view.as<...>()`.

inline constexpr int CSGMainScreenScale = 2;

class SFUIViewExtensions : public ui::View {
public:
    using View::View;

    std::optional<ui::Color> borderColor() const { return color("borderColor"); }
    void setBorderColor(std::optional<ui::Color> color) const { setColor("borderColor", color); }
    double borderWidth() const;  // in the screen's pixels
    void setBorderWidth(double pixels) const;
    std::optional<ui::Color> shadowColor() const { return color("shadowColor"); }
    void setShadowColor(std::optional<ui::Color> color) const { setColor("shadowColor", color); }
};

class SFUIImageViewExtensions : public ui::ImageView {
public:
    using ImageView::ImageView;

    std::string imageBundleIdentifier() const;
    void setImageBundleIdentifier(const std::string& identifier) const;  // shows that app's icon
};

// Each becomes the constant on one family of phones, and is only remembered on all others.
class CSGLayoutConstraintExtensions : public ui::Constraint {
public:
    using Constraint::Constraint;

    double q9wConstant() const { return get("q9wConstant").to<float>().value_or(0); }
    void setQ9wConstant(double constant) const { setForModel(1, "q9wConstant", constant); }
    double pellixVoskConstant() const { return get("pellixVoskConstant").to<float>().value_or(0); }
    void setPellixVoskConstant(double constant) const { setForModel(2, "pellixVoskConstant", constant); }

private:
    void setForModel(int modelCode, std::string_view name, double constant) const;
};
