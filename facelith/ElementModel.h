#pragma once

#include <QObject>
#include <QVariant>
#include <QVariantAnimation>
#include <map>

#include "platform/plinthos/Screen.h"

// One element as the QML items see it. While a number is animated, `p` holds the value of the moment.
class ElementModel final : public QObject {
    Q_OBJECT
    Q_PROPERTY(QString kind MEMBER kind_ CONSTANT)
    Q_PROPERTY(QVariantMap p MEMBER shown_ NOTIFY shownChanged)
    Q_PROPERTY(QVariantList items READ items NOTIFY itemsChanged)
    // Of a page: whether it takes input.
    Q_PROPERTY(bool reachable MEMBER reachable_ NOTIFY reachableChanged)

public:
    using Hints = std::vector<const screen::Change*>;  // those with an animation

    ElementModel(screen::LayerNumber layer, const screen::Element& element, QObject* parent);

    void sync(const screen::Element& element, const Hints& hints);
    void setReachable(bool reachable);
    ElementModel* find(screen::ElementId wanted);
    QVariantList items() const;

    const screen::LayerNumber layer;
    const screen::ElementId id;

Q_SIGNALS:
    void shownChanged();
    void itemsChanged();
    void reachableChanged();
    void fadeIn(double seconds);

private:
    void syncProperties(const Dictionary& properties, const Hints& hints);
    void startTween(const std::string& property, double to, const screen::Animation& hint);

    QString kind_;
    Dictionary properties_;
    QVariantMap shown_;
    std::vector<ElementModel*> children_;
    std::map<std::string, std::unique_ptr<QVariantAnimation>> tweens_;
    bool reachable_ = false;
};
