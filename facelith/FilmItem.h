#pragma once

#include <QImage>
#include <QQuickPaintedItem>
#include <QTimer>
#include <map>

#include "facelith/ScreenModel.h"
#include "platform/ui/Drawings.h"
#include "platform/ui/Film.h"

// Paints the film of an element, as large as it fits and in the middle. It works the frame out from the time at which
// the film began, and paints only while that moves. Belongs to Qt's thread.
class FilmItem : public QQuickPaintedItem {
    Q_OBJECT
    Q_PROPERTY(QVariantMap p MEMBER p_ NOTIFY changed)
    Q_PROPERTY(ScreenModel* screen MEMBER screen_ NOTIFY changed)
    Q_PROPERTY(bool moves MEMBER moves_ NOTIFY changed)  // if not, it shows the last frame
    Q_PROPERTY(QString family MEMBER family_ NOTIFY changed)
    Q_PROPERTY(QString missingName MEMBER missingName_ NOTIFY loaded)  // of a file that it lacks

public:
    FilmItem();
    void paint(QPainter* painter) override;

Q_SIGNALS:
    void changed();
    void loaded();

private:
    struct Picture {
        QImage image;
        QSizeF points;
    };

    void sync();
    void load();
    Duration time() const;
    bool isMoving() const;
    const Picture& picture(const std::string& name, double scale);
    void paintLayer(QPainter& painter, const ui::Film::Layer& layer, double frame, double scale);
    void paintPlate(QPainter& painter, double frame) const;

    const ui::Drawings drawings_;
    QVariantMap p_;
    ScreenModel* screen_ = nullptr;
    bool moves_ = false;
    QString family_, missingName_, filmName_, sceneName_;
    std::optional<ui::Film> film_;
    ui::CornerTrack plate_;
    std::map<std::string, Picture> pictures_;
    double picturesScale_ = 0;
    QTimer frames_;
};
