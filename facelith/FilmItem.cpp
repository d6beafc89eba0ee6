/*
 * Plays a film by laying its drawings over each other, each posed for the present frame, with a
 * line of text on a moving plate on top. A changed property or visibility leads to sync, which
 * reads the files if their names differ and runs the timer while there is motion. The timer only
 * asks for painting; paint works the frame out from the clock, so late or lost ticks do not slow
 * the film.
 */
#include "facelith/FilmItem.h"

#include <QImageReader>
#include <QPainter>
#include <QPainterPath>

#include "platform/queues/Engine.h"

namespace {

constexpr double filmPixelsPerPoint = 2;

// Four pairs of x and y, in the order of mapOnto's rectangle: top left, top right, bottom right,
// bottom left.
QPolygonF quadOf(const ui::CornerTrack::Corners& c) {
    return QPolygonF({{c[0], c[1]}, {c[2], c[3]}, {c[4], c[5]}, {c[6], c[7]}});
}

// Lets the painter's rectangle of that size fall on the corners. False: they lie on one line.
bool mapOnto(QPainter& painter, QSizeF size, const ui::CornerTrack::Corners& corners) {
    const double w = size.width(), h = size.height();
    QTransform transform;
    if (!QTransform::quadToQuad(quadOf({0, 0, w, 0, w, h, 0, h}), quadOf(corners), transform)) return false;
    // Combined with the scale and the centring that paint has set, not put in their place.
    painter.setTransform(transform, true);
    return true;
}

}  // namespace

FilmItem::FilmItem() {
    connect(this, &FilmItem::changed, this, &FilmItem::sync);
    connect(this, &QQuickItem::visibleChanged, this, &FilmItem::sync);
    // The update follows the stop as well, since the last frame is still to be painted.
    connect(&frames_, &QTimer::timeout, this, [this] {
        if (!isMoving()) frames_.stop();
        update();
    });
}

void FilmItem::sync() {
    if (p_.value("film").toString() != filmName_ || p_.value("scene").toString() != sceneName_) load();
    // A running timer is not started again, which would begin its interval anew. At 30 frames a
    // second it ticks every 33 ms.
    if (!isMoving())
        frames_.stop();
    else if (!frames_.isActive())
        frames_.start(static_cast<int>(1000 / film_->framesPerSecond));
    update();
}

void FilmItem::load() {
    filmName_ = p_.value("film").toString();
    sceneName_ = p_.value("scene").toString();
    const auto fileNamed = [&](const QString& name) { return drawings_.find(name.toStdString()).value_or(Path()); };
    plate_ = ui::CornerTrack::read(fileNamed(sceneName_)).valueOr({});
    Result<ui::Film> film = ui::Film::read(fileNamed(filmName_));
    film_ = film ? std::optional(*std::move(film)) : std::nullopt;
    // sync starts it again, with the interval of the new film.
    frames_.stop();

    missingName_ = !film_ ? filmName_ : plate_.frames.empty() ? sceneName_ : QString();
    if (film_)
        for (const ui::Film::Layer& layer : film_->layers)
            if (!drawings_.find(layer.picture)) missingName_ = QString::fromStdString(layer.picture);
    Q_EMIT loaded();
}

// Needs a film. Without motion or a clock it gives the end, so isMoving is false; without a
// beginning, the fixed position. A looping film of 4 s that began 10 s ago is at 2 s.
Duration FilmItem::time() const {
    if (!moves_ || !screen_ || !screen_->clock) return film_->duration();
    if (!p_.contains("began")) return fromSeconds(p_.value("position").toDouble());
    const double now = toSeconds(screen_->clock->now().time_since_epoch());
    const Duration played = fromSeconds(now - p_.value("began").toDouble());
    return p_.value("loops").toBool() ? played % film_->duration() : played;
}

bool FilmItem::isMoving() const { return film_ && isVisible() && p_.contains("began") && time() < film_->duration(); }

// Keeps the drawings of one scale, and drops them all when it changes. A drawing that is not found
// stays as an empty picture and is not looked for again in each frame.
const FilmItem::Picture& FilmItem::picture(const std::string& name, double scale) {
    if (std::exchange(picturesScale_, scale) != scale) pictures_.clear();
    const auto [known, isNew] = pictures_.try_emplace(name);
    if (const auto file = isNew ? drawings_.find(name) : std::nullopt) {
        QImageReader reader(file->c_str(), "svg");
        reader.setAutoDetectImageFormat(false);
        const QSizeF points = reader.size();
        // Read at the size in pixels, while the size in points is kept for the layout: 100 x 50
        // points at scale 1.5 give 300 x 150 pixels.
        reader.setScaledSize((points * scale * filmPixelsPerPoint).toSize());
        known->second = {reader.read(), points};
    }
    return known->second;
}

void FilmItem::paint(QPainter* painter) {
    if (!film_) return;
    // The tighter side decides: a film of 100 x 100 in an item of 300 x 200 gets scale 2 and
    // starts 50 from the left.
    const double scale = std::min(width() / film_->width, height() / film_->height), frame = film_->frameAt(time());
    painter->setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    painter->translate((width() - scale * film_->width) / 2, (height() - scale * film_->height) / 2);
    painter->scale(scale, scale);
    for (const ui::Film::Layer& layer : film_->layers) {
        painter->save();
        paintLayer(*painter, layer, frame, scale);
        painter->restore();
    }
    paintPlate(*painter, frame);
}

void FilmItem::paintLayer(QPainter& painter, const ui::Film::Layer& layer, double frame, double scale) {
    const Picture& drawn = picture(layer.picture, scale);
    const ui::Film::Pose pose = layer.poseAt(frame);
    if (const auto corners = layer.corners.at(frame)) {
        if (!mapOnto(painter, drawn.points, *corners)) return;
    } else {
        // These work on the drawing from the last to the first: the pivot goes to the origin, the
        // drawing is scaled and turned about it, and then goes to its place.
        painter.translate(pose.x + pose.pivotX, pose.y + pose.pivotY);
        painter.rotate(pose.turn);
        painter.scale(pose.scaleX, pose.scaleY);
        painter.translate(-pose.pivotX, -pose.pivotY);
    }
    painter.setOpacity(painter.opacity() * pose.alpha);
    painter.drawImage(QRectF({}, drawn.points), drawn.image);
}

void FilmItem::paintPlate(QPainter& painter, double frame) const {
    const auto corners = plate_.at(frame);
    if (!corners || frame < p_.value("plateFrom").toDouble()) return;
    // The text is laid out for the plate as it comes to rest, and made narrower where it would not fit.
    const QPolygonF rest = quadOf(plate_.frames.back());
    const QSizeF size(QLineF(rest[0], rest[1]).length(), QLineF(rest[0], rest[3]).length());
    if (size.isEmpty() || !mapOnto(painter, size, *corners)) return;

    constexpr int fontPixels = 64;
    QFont font(family_, -1, QFont::DemiBold);
    font.setPixelSize(fontPixels);
    const QFontMetricsF metrics(font);
    const double tall = size.height() / metrics.height();
    // Text may be 1.5 times as wide as the plate before it is cut. On a plate 300 wide, where tall
    // is 1, up to 450 is kept and then squeezed to two thirds.
    const QString text = metrics.elidedText(p_.value("plate").toString(), Qt::ElideRight, 1.5 * size.width() / tall);
    QPainterPath letters;
    letters.addText(0, metrics.ascent(), font, text);
    painter.scale(std::min(tall, size.width() / std::max(1.0, metrics.horizontalAdvance(text))), tall);
    painter.fillPath(letters, QColor("#39414f"));
}
