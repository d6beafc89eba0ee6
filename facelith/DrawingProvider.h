#pragma once

#include <QQuickImageProvider>

#include "platform/ui/Drawings.h"

// Answers the addresses "image://drawings/name/TINT/NAME" and "image://drawings/data/TINT/BASE64". TINT is a colour's
// six digits, or "none". A name finds only a shipped drawing, and bytes are read only as PNG or JPEG.
class DrawingProvider final : public QQuickImageProvider {
public:
    DrawingProvider() : QQuickImageProvider(Image) {}
    QImage requestImage(const QString& id, QSize* size, const QSize& requestedSize) override;

private:
    const ui::Drawings drawings_;
};
