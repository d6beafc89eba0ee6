/*
 * Keeps extra properties of views under string names and applies them: a border width as points,
 * an app's identifier as its icon, and a model's constant as the real one when this device is that
 * model.
 */
#include "Cardstage/kit/CSGViewExtensions.h"

#include "vuvidir/SFDeviceModel.h"

double SFUIViewExtensions::borderWidth() const {
    // The stored value is in points: at scale 2, a border of 1 pixel is kept as 0.5.
    return get("borderWidth").to<float>().value_or(0) * CSGMainScreenScale;
}

void SFUIViewExtensions::setBorderWidth(double pixels) const { set("borderWidth", pixels / CSGMainScreenScale); }

std::string SFUIImageViewExtensions::imageBundleIdentifier() const {
    return get("imageBundleIdentifier").to<std::string>().value_or("");
}

void SFUIImageViewExtensions::setImageBundleIdentifier(const std::string& identifier) const {
    set("imageBundleIdentifier", identifier);
    // An empty identifier is stored but leaves the present image alone.
    if (!identifier.empty()) setImage(ui::Image::appIcon(identifier));
}

void CSGLayoutConstraintExtensions::setForModel(int modelCode, std::string_view name, double constant) const {
    set(name, constant);
    if (std::cmp_equal(SFDeviceModelCodeGet(), modelCode)) setConstant(constant);
}
