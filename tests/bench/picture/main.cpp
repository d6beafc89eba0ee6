// The least that Qt Quick needs for a picture: `one-text FILE` draws one text offscreen, as large as a phone's screen.

#include <QGuiApplication>
#include <QQmlComponent>
#include <QQmlEngine>
#include <QQuickWindow>

int main(int argc, char** argv) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
    const QGuiApplication application(argc, argv);
    QQmlEngine engine;
    QQmlComponent component(&engine);
    component.setData(
        "import QtQuick\nWindow { width: 800; height: 1640; Text { text: 'Hello'; font.family: 'Inter' } }", {});
    const std::unique_ptr<QQuickWindow> window(qobject_cast<QQuickWindow*>(component.create()));
    return argc == 2 && window && window->grabWindow().save(argv[1]) ? 0 : 1;
}
