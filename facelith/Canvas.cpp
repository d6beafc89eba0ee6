#include "facelith/Canvas.h"

#include <QBuffer>
#include <QGuiApplication>
#include <QQmlComponent>
#include <QQmlContext>
#include <QQmlEngine>
#include <QQuickItem>
#include <QQuickWindow>
#include <QScreen>
#include <QSocketNotifier>

#include "facelith/DrawingProvider.h"
#include "facelith/ScreenModel.h"
#include "platform/plugins/Resources.h"
#include "platform/queues/MainLoop.h"

namespace {

class DeviceWindow final : public QQuickWindow {
public:
    explicit DeviceWindow(ScreenModel& model) : model_(model) { setColor(Qt::black); }

protected:
    bool event(QEvent* event) override {
        if (event->type() == QEvent::Close) {
            event->ignore();  // it closes when the screen is empty
            hide();
            model_.input.closed();
            return true;
        }
        if (event->type() == QEvent::KeyPress) model_.setKeysUsed(true);
        if (event->type() == QEvent::MouseButtonPress) model_.setKeysUsed(false);
        return QQuickWindow::event(event);
    }

private:
    ScreenModel& model_;
};

}  // namespace

struct Canvas::State {
    State() {
        engine.addImageProvider("drawings", new DrawingProvider);
        engine.rootContext()->setContextProperty("screenModel", &model);
    }

    Result<std::unique_ptr<QQuickItem>> makeRoot() {
        std::unique_ptr<QQuickItem> made(qobject_cast<QQuickItem*>(
            component.createWithInitialProperties({{"parent", QVariant::fromValue(window.contentItem())}})));
        if (!made) return posixError(posix::noSuchFile, component.errorString().trimmed().toStdString());
        return made;
    }

    void resize(const Look& look, double scale) {
        const QSize size = (QSizeF(look.size.width, look.size.height) * scale).toSize();
        window.resize(size);
        window.contentItem()->setSize(size);
    }

    ScreenModel model;
    QQmlEngine engine;
    // Before the window: a screen reader that looks at one before Qt Quick is loaded never gets roles and names.
    QQmlComponent component{&engine, QUrl::fromLocalFile((resourcesFolder() / "facelith/Root.qml").c_str())};
    DeviceWindow window{model};
    std::unique_ptr<QQuickItem> root;
    screen::Size sizeOfLook;
};

Canvas::Canvas() : state_(std::make_unique<State>()) {}

Canvas::~Canvas() = default;

Result<Canvas::Picture> Canvas::drawPicture(const screen::Screen& screen, const Look& look, double scale) {
    state_->model.show({}, {});
    state_->model.setLook(look);
    state_->model.show(screen, {});
    state_->resize(look, scale);
    const std::unique_ptr<QQuickItem> root = TRY(state_->makeRoot());
    QMetaObject::invokeMethod(root.get(), "settle");

    Picture picture;
    const QImage image = state_->window.grabWindow().convertToFormat(QImage::Format_RGB32);
    QBuffer png;
    if (!image.save(&png, "PNG", 70)) return posixError(posix::inputOutput, "Qt could not draw the screen");
    picture.png.assign(png.data().begin(), png.data().end());

    QVariant flaws;
    QMetaObject::invokeMethod(root.get(), "flaws", Q_RETURN_ARG(QVariant, flaws));
    for (const QString& flaw : flaws.toStringList()) picture.flaws.push_back(flaw.toStdString());
    return picture;
}

Result<void> Canvas::openWindow(const screen::Screen& screen, const Look& look, WindowInput input) {
    state_->model.input = std::move(input);
    state_->model.still = false;
    setLook(look);
    state_->model.show(screen, {});
    if (!state_->root) state_->root = TRY(state_->makeRoot());
    state_->window.show();
    state_->window.requestActivate();
    return {};
}

void Canvas::update(const screen::Screen& screen, const screen::ScreenChange& change) {
    state_->model.show(screen, change);
}

void Canvas::setLook(const Look& look) {
    state_->model.setLook(look);
    state_->window.setTitle(QString::fromStdString(look.deviceName));
    if (std::exchange(state_->sizeOfLook, look.size) == look.size) return;
    const QSizeF room = QSizeF(state_->window.screen()->availableSize()) * 0.95;
    state_->resize(look, std::min({1.0, room.width() / look.size.width, room.height() / look.size.height}));
}

void startQt(UseDisplay display) {
    // Named here, since the environment might ask for a platform that opens a port.
    const bool hasDisplay = display == UseDisplay::ifThereIsOne && !qEnvironmentVariableIsEmpty("DISPLAY");
    qputenv("QT_QPA_PLATFORM", hasDisplay ? "xcb;offscreen" : "offscreen");
    qputenv("QT_XCB_GL_INTEGRATION", "none");
    qputenv("QML_DISABLE_DISK_CACHE", "1");
    QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);

    static char name[] = "facelith";
    static char* arguments[] = {name, nullptr};
    static int count = 1;
    static const auto* const application = new QGuiApplication(count, arguments);
    application->setQuitOnLastWindowClosed(false);
}

void runQtLoop(MainLoop& loop) {
    startQt(UseDisplay::ifThereIsOne);
    QSocketNotifier due(loop.descriptor(), QSocketNotifier::Read);
    QObject::connect(&due, &QSocketNotifier::activated, [&] { loop.runDue(); });
    for (;;) QGuiApplication::exec();
}
