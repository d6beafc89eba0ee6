#pragma once

#include <QAbstractListModel>
#include <QQuickTextDocument>

#include "facelith/Canvas.h"
#include "facelith/ElementModel.h"
#include "platform/queues/Time.h"
#include "platform/ui/Drawings.h"

class Engine;

// Pages from the bottom up. Those that stay keep their items, with their focus and their scrolling.
class PageList final : public QAbstractListModel {
public:
    void assign(const std::vector<ElementModel*>& pages);

    int rowCount(const QModelIndex&) const override { return static_cast<int>(pages_.size()); }
    QVariant data(const QModelIndex& index, int) const override { return QVariant::fromValue(pages_.at(index.row())); }
    QHash<int, QByteArray> roleNames() const override { return {{Qt::UserRole, "page"}}; }

private:
    std::vector<ElementModel*> pages_;
};

// The screen as the QML items see it, and their way back to the user's actions. Belongs to Qt's thread.
class ScreenModel final : public QObject {
    Q_OBJECT
    Q_PROPERTY(QVariantMap look MEMBER look_ NOTIFY lookChanged)
    Q_PROPERTY(bool still MEMBER still CONSTANT)
    // The user has put the focus where it is with Tab: its ring shows, and only then do Return and the space bar press
    // there. No longer so once the focus has moved by itself or letters are typed.
    Q_PROPERTY(bool keysPress MEMBER keysPress NOTIFY keysPressChanged)
    // From the bottom up: apps and cards, banners, the pieces of an opened notification, and all that lies over it.
    Q_PROPERTY(QObject* below READ below CONSTANT)
    Q_PROPERTY(QObject* banners READ banners CONSTANT)
    Q_PROPERTY(QObject* opened READ opened CONSTANT)
    Q_PROPERTY(QObject* above READ above CONSTANT)
    Q_PROPERTY(bool statusBarHidden MEMBER statusBarHidden_ NOTIFY screenChanged)
    Q_PROPERTY(double extensionHeight MEMBER extensionHeight_ NOTIFY screenChanged)  // as it prefers it
    Q_PROPERTY(ElementModel* focusedField MEMBER focusedField_ NOTIFY screenChanged)

public:
    void show(const screen::Screen& screen, const screen::ScreenChange& change);
    void setLook(const Look& look);
    void setKeysPress(bool press);

    // When the field changes by itself while the user types, what still comes was meant for the one before, and is lost
    // until a second without a key.
    void keyPressedAt(std::uint64_t milliseconds);  // as the window's system counts them
    void forgetTyping();

    // `kind` is the name of a screen::Action::Kind.
    Q_INVOKABLE void act(ElementModel* element, const QString& kind, double number = 0, const QString& text = {});
    // In the field that has the focus.
    Q_INVOKABLE void type(const QString& text);
    Q_INVOKABLE void backspace();
    Q_INVOKABLE void submit(ElementModel* field);
    Q_INVOKABLE void pressHomeButton() const;
    Q_INVOKABLE void touch() const;
    Q_INVOKABLE QString clipboardText() const;

    Q_INVOKABLE bool isRightToLeft(const QString& text) const;
    // Whether the drawing has one colour, which is a role's; whether there is such a file in the resources.
    Q_INVOKABLE bool isSign(const QString& name) const;
    Q_INVOKABLE bool hasFile(const QString& name) const;
    // A sentence runs as its language does, also when a name from another script begins it.
    Q_INVOKABLE QString asSentence(const QString& text, bool runsLeft) const;
    // With places where words that are wider than the line may end it, so that no stray letters or marks are left over.
    Q_INVOKABLE QString breakable(const QString& text, const QFont& font, double width) const;
    // Ranges have start and length in characters, and perhaps color, pixels, bold and italic. The document gets
    // breakable.
    Q_INVOKABLE void formatRanges(QQuickTextDocument* document, const QVariantList& ranges, double width) const;

    WindowInput input;
    bool keysPress = false;
    const Engine* clock = nullptr;  // the device's, by which films run; pictures have none
    bool still = true;              // it is for pictures: nothing moves

Q_SIGNALS:
    void lookChanged();
    void keysPressChanged();
    void screenChanged();

private:
    enum Place { inBelow, inBanners, inOpened, inAbove, placeCount };

    QObject* below() { return &lists_[inBelow]; }
    QObject* banners() { return &lists_[inBanners]; }
    QObject* opened() { return &lists_[inOpened]; }
    QObject* above() { return &lists_[inAbove]; }
    static Place placeOf(screen::LayerKind layer, const screen::Element& page);
    ElementModel::Hints hintsFor(screen::LayerNumber layer, const screen::ScreenChange& change) const;
    void updateReach(const screen::Screen& screen);
    void sendKey(const QString& kind, const QString& text = {});

    const ui::Drawings drawings_;
    QVariantMap look_;
    PageList lists_[placeCount];
    std::map<std::pair<screen::LayerNumber, screen::ElementId>, ElementModel*> pages_;
    ElementModel* focusedField_ = nullptr;
    double extensionHeight_ = 0;
    bool statusBarHidden_ = false;
    std::uint64_t keyPressedAt_ = 0;  // 0: nobody is typing
    bool keysAreStray_ = false;       // they were meant for the field before
};
