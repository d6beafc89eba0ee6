/*
 * Turns an image address into pixels: it finds or decodes the bytes, scales them while reading,
 * and lays the tint over the result. An unknown name or unreadable bytes give a null image of size
 * zero.
 */
#include "facelith/DrawingProvider.h"

#include <QBuffer>
#include <QFile>
#include <QImageReader>
#include <QPainter>
#include <QUrl>

namespace {

constexpr int pixelsMax = 2048, megabytesMax = 64;

QImage readImage(QByteArray bytes, const char* format, int height) {
    QBuffer buffer(&bytes);
    QImageReader::setAllocationLimit(megabytesMax);
    QImageReader reader(&buffer, format);
    reader.setAutoDetectImageFormat(false);
    // The requested height decides the size, and pictures are enlarged too: 100 by 50 at height
    // 200 becomes 400 by 200. A missing height counts as 1, so the address's user must ask for
    // one.
    const QSize room(pixelsMax, std::clamp(height, 1, pixelsMax));
    if (reader.size().isValid()) reader.setScaledSize(reader.size().scaled(room, Qt::KeepAspectRatio));
    return reader.read().convertToFormat(QImage::Format_ARGB32_Premultiplied);
}

const char* photoFormat(const QByteArray& bytes) { return bytes.startsWith("\x89PNG") ? "png" : "jpeg"; }

}  // namespace

QImage DrawingProvider::requestImage(const QString& id, QSize* size, const QSize& requestedSize) {
    const QByteArray source = id.section('/', 2).toUtf8();
    QImage image;
    if (id.startsWith("data/")) {
        const QByteArray bytes = QByteArray::fromBase64(source, QByteArray::Base64UrlEncoding);
        image = readImage(bytes, photoFormat(bytes), requestedSize.height());
    } else if (const auto path = drawings_.find(QUrl::fromPercentEncoding(source).toStdString())) {
        QFile file(path->c_str());
        const QByteArray bytes = file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
        image = readImage(bytes, path->extension() == ".svg" ? "svg" : photoFormat(bytes), requestedSize.height());
    }

    if (const QColor tint("#" + id.section('/', 1, 1)); tint.isValid() && !image.isNull()) {
        QPainter painter(&image);
        // SourceIn keeps the alpha of each pixel and replaces its colour. "none" is not a valid
        // colour and leaves the drawing as it is.
        painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
        painter.fillRect(image.rect(), tint);
    }
    *size = image.size();
    return image;
}
