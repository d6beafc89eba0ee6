/*
 * Keeps a tree of QObjects in step with the elements of a layer, so that QML can bind to it. Each
 * sync() compares the new properties and children with the last ones and signals what differs. Two
 * sets of values are kept: properties_ holds what the screen last said, and shown_ what is visible
 * now, which lags behind while a tween runs.
 */
#include "facelith/ElementModel.h"

#include <QRegularExpression>
#include <algorithm>

namespace {

constexpr double animationSecondsMax = 600;

// A mark in a name would turn around what stands beside it.
QString withoutDirectionMarks(const std::string& text) {
    static const QRegularExpression marks("[\\x{61c}\\x{200e}\\x{200f}\\x{202a}-\\x{202e}\\x{2066}-\\x{2069}]");
    return QString::fromStdString(text).remove(marks);
}

QVariant toVariant(const Value& value) {
    if (const auto* flag = value.as<bool>()) return *flag;
    if (const auto number = value.to<double>()) return std::isfinite(*number) ? *number : 0.0;
    if (const auto* text = value.as<std::string>()) return withoutDirectionMarks(*text);
    if (const auto* bytes = value.as<Bytes>()) {
        // This alphabet has no slash, so the text fits into one part of an image address, and
        // DrawingProvider decodes the same one: the bytes fb ff become "-_8".
        const QByteArray data(reinterpret_cast<const char*>(bytes->data()), std::ssize(*bytes));
        return QString(data.toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals));
    }
    if (const auto* array = value.as<Array>()) {
        QVariantList list;
        for (const Value& each : *array) list.append(toVariant(each));
        return list;
    }
    QVariantMap map;
    if (const auto* dictionary = value.as<Dictionary>())
        for (const auto& [key, each] : *dictionary) map[QString::fromStdString(key)] = toVariant(each);
    return map;
}

QEasingCurve easingOf(screen::Animation::Curve curve) {
    switch (curve) {
        case screen::Animation::Curve::easeIn: return QEasingCurve::InCubic;
        case screen::Animation::Curve::easeOut: return QEasingCurve::OutCubic;
        case screen::Animation::Curve::linear: return QEasingCurve::Linear;
        default: return QEasingCurve::InOutCubic;
    }
}

// Negative numbers and NaN fail the comparison and give 0; 900 gives 600.
double boundedSeconds(double seconds) { return seconds > 0 ? std::min(seconds, animationSecondsMax) : 0; }

}  // namespace

ElementModel::ElementModel(screen::LayerNumber layer, const screen::Element& element, QObject* parent)
    : QObject(parent), layer(layer), id(element.id), kind_(QString::fromStdString(element.kind)) {}

void ElementModel::sync(const screen::Element& element, const Hints& hints) {
    syncProperties(element.properties, hints);

    std::vector<ElementModel*> children;
    for (const screen::Element& child : element.children) {
        // A child with a known id keeps its model, and with it its running tweens, even if it has
        // moved among its siblings.
        const auto known = std::ranges::find(children_, child.id, &ElementModel::id);
        children.push_back(known == children_.end() ? new ElementModel(layer, child, this) : *known);
        children.back()->sync(child, hints);
    }
    if (children == children_) return;
    // deleteLater(), because QML may still hold the old child until itemsChanged() has made it
    // read the new list.
    for (ElementModel* child : std::exchange(children_, children))
        if (!std::ranges::count(children, child)) child->deleteLater();
    Q_EMIT itemsChanged();
}

void ElementModel::syncProperties(const Dictionary& properties, const Hints& hints) {
    std::map<std::string, const screen::Animation*> animations;
    // Every hint for this element must carry an animation. If two name the same property, the
    // later one counts.
    for (const screen::Change* hint : hints)
        if (hint->element == id) animations[hint->property] = &*hint->animation;
    if (properties == properties_ && animations.empty()) return;

    for (const auto& [key, value] : properties_) {
        if (properties.contains(key)) continue;
        // The tween goes too, or its next step would write the removed value back.
        tweens_.erase(key);
        shown_.remove(QString::fromStdString(key));
    }
    for (const auto& [key, value] : properties) {
        const auto animation = animations.find(key);
        if (animation != animations.end() && key == "fades") {
            Q_EMIT fadeIn(boundedSeconds(animation->second->durationSeconds));
        } else if (animation != animations.end() && value.as<double>()) {
            // Just numbers can be tweened. Any other value with a hint changes at once below, and
            // an unchanged one without a hint lets its tween run on.
            startTween(key, toVariant(value).toDouble(), *animation->second);
        } else if (properties_.at(key) != value) {
            tweens_.erase(key);
            shown_[QString::fromStdString(key)] = toVariant(value);
        }
    }
    properties_ = properties;
    Q_EMIT shownChanged();
}

void ElementModel::startTween(const std::string& property, double to, const screen::Animation& hint) {
    const QString key = QString::fromStdString(property);
    const double unwritten = key.endsWith("alpha") || key == "presence" ? 1 : 0;
    // Without a start in the hint it begins at what is visible now, so a tween that is interrupted
    // halfway goes on from there without a jump. This must be read before shown_ is overwritten.
    const double from = (hint.from.isNull() ? shown_.value(key, unwritten) : toVariant(hint.from)).toDouble();
    const double delay = boundedSeconds(hint.delaySeconds), duration = boundedSeconds(hint.durationSeconds);
    tweens_.erase(property);
    shown_[key] = duration > 0 ? from : to;
    if (duration == 0) return;

    auto& tween = tweens_[property] = std::make_unique<QVariantAnimation>();
    // The delay is the part below zero: with a delay of 1 second and a duration of 2, progress
    // runs from -0.5 to 1 in 3000 milliseconds. The easing curve treats negative progress as 0, so
    // the start value stands for the first second.
    tween->setStartValue(-delay / duration);
    tween->setEndValue(1.0);
    tween->setDuration(static_cast<int>((delay + duration) * 1000));
    const auto step = [=, this, easing = easingOf(hint.curve)](const QVariant& progress) {
        shown_[key] = std::lerp(from, to, easing.valueForProgress(progress.toDouble()));
        Q_EMIT shownChanged();
    };
    connect(tween.get(), &QVariantAnimation::valueChanged, this, step);
    tween->start();
}

void ElementModel::setReachable(bool reachable) {
    if (std::exchange(reachable_, reachable) != reachable) Q_EMIT reachableChanged();
}

// Searches depth first, beginning with this element, and answers null if the id is not in the
// tree.
ElementModel* ElementModel::find(screen::ElementId wanted) {
    if (id == wanted) return this;
    for (ElementModel* child : children_)
        if (ElementModel* found = child->find(wanted)) return found;
    return nullptr;
}

QVariantList ElementModel::items() const {
    QVariantList list;
    for (ElementModel* child : children_) list.append(QVariant::fromValue(child));
    return list;
}
