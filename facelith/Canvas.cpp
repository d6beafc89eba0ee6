/*
 * Draws a screen with Qt Quick in two ways that build on the same model and QML: into an image
 * that is returned as PNG, or in a window that follows later updates. Screens and looks go into
 * the model, and the QML shows what it holds. In the window, keys, clicks and closing go back
 * through the model. startQt() must run before either canvas is made, and runQtLoop() serves Qt's
 * events and the main queue on one thread.
 */
#include "facelith/Canvas.h"

#include <QBuffer>
#include <QGuiApplication>
#include <QQmlComponent>
#include <QQmlContext>
#include <QQmlEngine>
#include <QQuickItem>
#include <QQuickRenderControl>
#include <QQuickRenderTarget>
#include <QQuickWindow>
#include <QScreen>
#include <QSocketNotifier>

#include "facelith/DrawingProvider.h"
#include "facelith/FilmItem.h"
#include "facelith/ScreenModel.h"
#include "platform/plugins/Resources.h"
#include "platform/queues/MainLoop.h"
#include "platform/queues/Program.h"

namespace {

class DeviceWindow final : public QQuickWindow {
public:
    explicit DeviceWindow(ScreenModel& model) : model_(model) {
        setColor(Qt::black);
        setProperty("_q_showWithoutActivating", true);  // the user may be typing elsewhere
        // Input method events go to the object that has the focus, which may be an item, so the
        // filter sits on the application.
        QGuiApplication::instance()->installEventFilter(this);
    }

protected:
    bool event(QEvent* event) override {
        if (event->type() == QEvent::Close) {
            event->ignore();  // it closes when the screen is empty
            hide();
            model_.input.closed();
            return true;
        }
        if (event->type() == QEvent::KeyPress && onlyShowsFocus(*static_cast<QKeyEvent*>(event))) return true;
        if (event->type() == QEvent::MouseButtonPress) {
            model_.setKeysPress(false);
            model_.forgetTyping();
        }
        return QQuickWindow::event(event);
    }

    // Qt composes a dead key and its letter only for an item that edits text, and ours only show it.
    bool eventFilter(QObject*, QEvent* event) override {
        // Preedit text is dropped and the committed text passed on, so an acute accent followed by
        // e arrives once, as é.
        if (event->type() == QEvent::InputMethodQuery)
            static_cast<QInputMethodQueryEvent*>(event)->setValue(Qt::ImEnabled, true);
        else if (event->type() == QEvent::InputMethod)
            model_.type(static_cast<QInputMethodEvent*>(event)->commitString());
        else
            return false;
        return true;
    }

private:
    // The first Tab takes the button that got the focus by itself, and moves nothing.
    bool onlyShowsFocus(const QKeyEvent& event) {
        if (event.key() == Qt::Key_Tab || event.key() == Qt::Key_Backtab) {
            // Read before setKeysPress() changes it. A Tab is swallowed if keysPress was off and a
            // control has the focus; Backtab and a second Tab go on to Qt.
            const bool isTaken = model_.keysPress || !activeFocusItem() || activeFocusItem()->objectName() != "control";
            model_.setKeysPress(true);
            model_.forgetTyping();
            return !isTaken && event.key() == Qt::Key_Tab;
        }
        // Letters and digits turn keysPress off. Return, space and the arrows have no text left
        // after trimming, so they leave it as it was.
        if (!event.text().trimmed().isEmpty()) model_.setKeysPress(false);
        if (!model_.keysPress) model_.keyPressedAt(event.timestamp());
        return false;
    }

    ScreenModel& model_;
};

// The model and the QML that shows it. Make it before its window: a screen reader that looks at one before Qt Quick is
// loaded never gets roles and names.
struct Items {
    Items() {
        engine.addImageProvider("drawings", new DrawingProvider);
        engine.rootContext()->setContextProperty("screenModel", &model);
    }

    Result<std::unique_ptr<QQuickItem>> makeIn(QQuickWindow& window) {
        // The window's content item becomes the visual parent and not the owner: the caller holds
        // the item and must destroy it before the window.
        std::unique_ptr<QQuickItem> made(qobject_cast<QQuickItem*>(
            component.createWithInitialProperties({{"parent", QVariant::fromValue(window.contentItem())}})));
        if (!made) return posixError(posix::noSuchFile, component.errorString().trimmed().toStdString());
        return made;
    }

    // Members are destroyed from the last to the first, so the model outlives the engine and
    // whatever is bound to it.
    ScreenModel model;
    QQmlEngine engine;
    QQmlComponent component{&engine, QUrl::fromLocalFile((resourcesFolder() / "facelith/Root.qml").c_str())};
};

// Qt Quick sizes the content item on a resize event, and a window that is not shown gets none.
void resizeWindow(QQuickWindow& window, QSize size) {
    window.resize(size);
    window.contentItem()->setSize(size);
}

}  // namespace

struct PictureCanvas::State : Items {};

PictureCanvas::PictureCanvas() : state_(std::make_unique<State>()) {}

PictureCanvas::~PictureCanvas() = default;

Result<PictureCanvas::Picture> PictureCanvas::draw(const screen::Screen& screen, const Look& look, double scale) {
    // Emptied first, so that the screen of the last picture does not count as the state before
    // this one.
    state_->model.show({}, {});
    state_->model.setLook(look);
    state_->model.show(screen, {});

    const QSizeF points(look.size.width, look.size.height);
    // A look of 320 by 568 at scale 2 gives 640 by 1136 pixels, while the QML is still laid out in
    // 320 by 568 points.
    QImage image((points * scale).toSize(), QImage::Format_RGB32);
    image.setDevicePixelRatio(scale);
    QQuickRenderTarget target = QQuickRenderTarget::fromPaintDevice(&image);
    target.setDevicePixelRatio(scale);
    QQuickRenderControl control;
    QQuickWindow window(&control);
    window.setColor(Qt::black);
    window.setRenderTarget(target);
    resizeWindow(window, points.toSize());

    const std::unique_ptr<QQuickItem> root = TRY(state_->makeIn(window));
    QMetaObject::invokeMethod(root.get(), "settle");
    // The order is fixed: polishing finishes the layout, syncing hands it to the scene graph, and
    // rendering paints that into the image.
    control.polishItems();
    control.sync();
    control.render();

    Picture picture;
    QBuffer png;
    if (!image.save(&png, "PNG", 70)) return posixError(posix::inputOutput, "Qt could not draw the screen");
    picture.png.assign(png.data().begin(), png.data().end());

    QVariant flaws;
    QMetaObject::invokeMethod(root.get(), "flaws", Q_RETURN_ARG(QVariant, flaws));
    for (const QString& flaw : flaws.toStringList()) picture.flaws.push_back(flaw.toStdString());
    return picture;
}

// The root is destroyed before its window, and both before the model and engine in the base.
struct WindowCanvas::State : Items {
    DeviceWindow window{model};
    std::unique_ptr<QQuickItem> root;
    screen::Size size;
};

WindowCanvas::WindowCanvas(const screen::Screen& screen, const Look& look, WindowInput input)
    : state_(std::make_unique<State>()) {
    state_->model.input = std::move(input);
    state_->model.still = false;
    state_->model.clock = &Program::current().engine;
    setLook(look);
    update(screen, {});
}

WindowCanvas::~WindowCanvas() = default;

Result<void> WindowCanvas::open() {
    // Made at the first opening and kept, so a window that was closed, and thereby hidden, comes
    // back with the same items.
    if (!state_->root) state_->root = TRY(state_->makeIn(state_->window));
    state_->window.show();
    state_->window.raise();
    return {};
}

void WindowCanvas::update(const screen::Screen& screen, const screen::ScreenChange& change) {
    state_->model.show(screen, change);
}

void WindowCanvas::setLook(const Look& look) {
    state_->model.setLook(look);
    state_->window.setTitle(QString::fromStdString(look.deviceName));
    // A look of unchanged size leaves the window as large as it is now.
    if (std::exchange(state_->size, look.size) == look.size) return;
    const QSizeF points(look.size.width, look.size.height),
        room = QSizeF(state_->window.screen()->availableSize()) * 0.95;
    // Shrinks but does not enlarge: 400 by 820 on a screen with 1280 by 800 free has room for 1216
    // by 760, and becomes 371 by 760.
    resizeWindow(state_->window, points.scaled(points.boundedTo(room), Qt::KeepAspectRatio).toSize());
}

void startQt(UseDisplay display) {
    // Named here, since the environment might ask for a platform that opens a port.
    const bool hasDisplay = display == UseDisplay::ifThereIsOne && !qEnvironmentVariableIsEmpty("DISPLAY");
    // Qt reads these variables while the application is constructed, so they must be set before
    // it. With a display, offscreen is the fallback if xcb fails.
    qputenv("QT_QPA_PLATFORM", hasDisplay ? "xcb;offscreen" : "offscreen");
    qputenv("QT_IM_MODULE", "compose");
    qputenv("QT_XCB_GL_INTEGRATION", "none");
    qputenv("QML_DISABLE_DISK_CACHE", "1");
    // Rendering into a QImage, as PictureCanvas does, works with the software renderer alone.
    QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);

    // Static, because QGuiApplication keeps references to the count and the arguments for as long
    // as it lives.
    static char name[] = "facelith";
    static char* arguments[] = {name, nullptr};
    static int count = 1;
    static const auto* const application = new QGuiApplication(count, arguments);
    application->setQuitOnLastWindowClosed(false);
    qmlRegisterType<FilmItem>("Facelith", 1, 0, "Film");
}

void runQtLoop(MainLoop& loop) {
    startQt(UseDisplay::ifThereIsOne);
    QSocketNotifier due(loop.descriptor(), QSocketNotifier::Read);
    QObject::connect(&due, &QSocketNotifier::activated, [&] { loop.runDue(); });
    // A call of quit() ends exec(), and the loop enters it again.
    for (;;) QGuiApplication::exec();
}
