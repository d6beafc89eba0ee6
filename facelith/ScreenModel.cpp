/*
 * Turns each state of the screen into models that the QML items can hold on to, and turns input
 * into actions. show matches pages with known ones by layer number and page id, syncs them, works
 * out which take input, and only then hands the four lists over. Keys come back through sendKey or
 * submit to act, and are dropped while keysAreStray_ is set: updateReach sets it when the focus
 * gets to another field, and a pause in the typing clears it. The rest helps the items with text
 * and drawings.
 */
#include "facelith/ScreenModel.h"

#include <QClipboard>
#include <QFile>
#include <QFontMetricsF>
#include <QGuiApplication>
#include <QRegularExpression>
#include <QTextCursor>
#include <algorithm>

#include "platform/plugins/Resources.h"

namespace {

constexpr std::uint64_t typingPause = 1000;  // milliseconds
constexpr QChar zeroWidthSpace = u'\u200b';

// After these a word that is too wide may be broken: the best places first, at last anywhere but near its end.
QRegularExpression breakPlace(const char* pattern) {
    // With this option \w also takes letters beyond ASCII.
    return QRegularExpression(pattern, QRegularExpression::UseUnicodePropertiesOption);
}

}  // namespace

// Gets to the new order by single removals, insertions and moves, not by a reset, which would make
// the views build their items anew. The pages must be distinct. From A, B, C to C, A: B is
// removed, then C moves from row 1 to row 0.
void PageList::assign(const std::vector<ElementModel*>& pages) {
    // Runs from the end, so that a removal does not shift the rows still to be looked at.
    for (int row = static_cast<int>(pages_.size()); row-- > 0;) {
        if (std::ranges::count(pages, pages_[row])) continue;
        beginRemoveRows({}, row, row);
        pages_.erase(pages_.begin() + row);
        endRemoveRows();
    }
    // Rows before this one are already right, so a known page is found here or further down, and
    // moves only towards the front.
    for (int row = 0; row < std::ssize(pages); ++row) {
        const int known = static_cast<int>(std::ranges::find(pages_, pages[row]) - pages_.begin());
        if (known == std::ssize(pages_)) {
            beginInsertRows({}, row, row);
            pages_.insert(pages_.begin() + row, pages[row]);
            endInsertRows();
        } else if (known > row) {
            beginMoveRows({}, known, known, {}, row);
            std::rotate(pages_.begin() + row, pages_.begin() + known, pages_.begin() + known + 1);
            endMoveRows();
        }
    }
}

ScreenModel::Place ScreenModel::placeOf(screen::LayerKind layer, const screen::Element& page) {
    using screen::LayerKind;
    if (layer == LayerKind::app || layer == LayerKind::card) return inBelow;
    if (layer == LayerKind::notification) return inBanners;
    // An alert goes above everything even if its layer is an expanded notification.
    const bool isPiece = page.properties.get(screen::keys::style, "") != screen::styles::alert;
    return layer == LayerKind::expanded && isPiece ? inOpened : inAbove;
}

ElementModel::Hints ScreenModel::hintsFor(screen::LayerNumber layer, const screen::ScreenChange& change) const {
    const auto isShown = [&](const screen::Change& each) {
        // With less motion, what would slide gets no hint, while other animated properties keep
        // theirs.
        const bool slides = each.property.ends_with("Margin") || each.property == "translation";
        return each.animation && !(slides && look_["lessMotion"].toBool());
    };
    // The pointers lead into the change, so they are good only as long as it is.
    ElementModel::Hints hints;
    for (const auto& [number, update] : change.updates)
        for (const screen::Change& each : update.changes)
            if (number == layer && isShown(each)) hints.push_back(&each);
    return hints;
}

void ScreenModel::show(const screen::Screen& screen, const screen::ScreenChange& change) {
    // Starts with all former pages; those still on the screen are taken out below, and what is
    // left has gone.
    auto gone = std::exchange(pages_, {});
    std::vector<ElementModel*> placed[placeCount];
    statusBarHidden_ = false;
    extensionHeight_ = 0;
    for (const screen::Layer& layer : screen.layers) {
        statusBarHidden_ |= layer.info.statusBarHidden;
        extensionHeight_ = std::max(extensionHeight_, layer.info.preferredHeight);
        const ElementModel::Hints hints = hintsFor(layer.info.number, change);
        for (const screen::Element& page : layer.scene.pages) {
            const std::pair key(layer.info.number, page.id);
            // If an id comes twice in a layer, the first page counts. This also keeps the lists
            // free of duplicates, as PageList::assign needs.
            if (pages_.contains(key)) continue;
            auto known = gone.extract(key);
            ElementModel* model = pages_[key] = known ? known.mapped() : new ElementModel(key.first, page, this);
            model->sync(page, hints);
            placed[placeOf(layer.info.kind, page)].push_back(model);
        }
    }
    std::ranges::reverse(placed[inBanners]);  // the newest stands first
    // Needs pages_ to be filled, and comes before the lists so that a new page already knows
    // whether it takes input when its item is made.
    updateReach(screen);
    for (std::size_t place = 0; place < placeCount; ++place) lists_[place].assign(placed[place]);
    // Only now, when no list has them any more, and not at once, as items may still be letting go
    // of them.
    for (const auto& [key, model] : gone) model->deleteLater();
    Q_EMIT screenChanged();
}

void ScreenModel::updateReach(const screen::Screen& screen) {
    std::vector<const ElementModel*> reachable;
    const ElementModel* before = std::exchange(focusedField_, nullptr);
    for (const screen::Layer* layer : screen.reachable()) {
        ElementModel* page = pages_.at({layer->info.number, layer->scene.top()->id});
        reachable.push_back(page);
        // The first focused text field in the order of the reachable layers wins; later ones are
        // passed over.
        for (const screen::Element* element : layer->scene.top()->usable())
            if (!focusedField_ && layer->info.covers() && element->takesText() && element->is(screen::keys::focused))
                focusedField_ = page->find(element->id);
    }
    for (const auto& [key, page] : pages_) page->setReachable(std::ranges::count(reachable, page));

    // Losing the field altogether leaves the flag as it is; only a different field sets it.
    if (focusedField_ && focusedField_ != before) keysAreStray_ = true;
}

void ScreenModel::setLook(const Look& look) {
    // hintsFor reads lessMotion back by this name, so the two must change together.
    look_ = {
        {"width", look.size.width},
        {"height", look.size.height},
        {"tablet", look.tablet},
        {"dark", look.dark},
        {"lessMotion", look.lessMotion},
        {"rightToLeft", look.rightToLeft},
        {"screenOn", look.screenOn},
        {"locked", look.locked},
        {"textScale", look.textScale},
        {"deviceName", QString::fromStdString(look.deviceName)},
        {"time", QString::fromStdString(look.time)},
    };
    Q_EMIT lookChanged();
}

void ScreenModel::setKeysPress(bool press) {
    if (std::exchange(keysPress, press) != press) Q_EMIT keysPressChanged();
}

void ScreenModel::keyPressedAt(std::uint64_t milliseconds) {
    // The time is noted for dropped keys too, so the pause counts from the last key of any kind.
    // If the field changes after a key at 5000, one at 5300 is still stray; after that, one at
    // 6400 comes 1100 later and counts.
    if (milliseconds - std::exchange(keyPressedAt_, milliseconds) >= typingPause) keysAreStray_ = false;
}

void ScreenModel::forgetTyping() {
    // With 0 the next key looks like the first after a long pause, so it counts even if the focus
    // has moved since: at 5000, 5000 - 0 is more than typingPause.
    keyPressedAt_ = 0;
    keysAreStray_ = false;
}

void ScreenModel::act(ElementModel* element, const QString& kind, double number, const QString& text) {
    using enum screen::Action::Kind;
    constexpr std::pair<const char*, screen::Action::Kind> kinds[] = {
        {"tap", tap},       {"choose", choose},       {"focus", focus}, {"type", type}, {"backspace", backspace},
        {"submit", submit}, {"tapBeside", tapBeside}, {"drag", drag},   {"drop", drop}, {"measured", measured},
    };
    // An unknown kind, a null element or a lack of a receiver means that nothing happens. sendKey
    // relies on this when no field has the focus.
    for (const auto& [name, each] : kinds)
        if (kind == name && element && input.acted)
            input.acted(element->layer, {each, element->id, number, text.toStdString()});
}

void ScreenModel::type(const QString& text) {
    if (!text.isEmpty()) sendKey("type", text);
}

void ScreenModel::backspace() { sendKey("backspace"); }

void ScreenModel::sendKey(const QString& kind, const QString& text) {
    if (!keysAreStray_) act(focusedField_, kind, 0, text);
}

void ScreenModel::submit(ElementModel* field) {
    if (keysAreStray_) return;
    forgetTyping();  // what comes now is for the next field
    act(field, "submit");
}

void ScreenModel::pressHomeButton() const { input.pressedHome(); }

void ScreenModel::touch() const { input.touched(); }

QString ScreenModel::clipboardText() const { return QGuiApplication::clipboard()->text(); }

bool ScreenModel::isRightToLeft(const QString& text) const { return text.isRightToLeft(); }

bool ScreenModel::isSign(const QString& name) const {
    // A name that is not found becomes an empty path, and the answer is false. In SVG,
    // currentColor stands for a colour given from outside.
    QFile file(drawings_.find(name.toStdString()).value_or(Path()).c_str());
    return file.exists() && file.open(QFile::ReadOnly) && file.readAll().contains("currentColor");
}

bool ScreenModel::hasFile(const QString& name) const {
    return findResource(resourcesFolder() / "facelith", name.toStdString()).has_value();
}

QString ScreenModel::asSentence(const QString& text, bool runsLeft) const {
    const auto isOfLanguage = [&](QChar letter) {
        return letter.isLetter() && QString(letter).isRightToLeft() == runsLeft;
    };
    constexpr QChar toRight = u'\u200e', toLeft = u'\u200f';
    // An English sentence that begins with a Hebrew name would run to the left, so it gets a
    // left-to-right mark in front. A text with no letter of the language's direction, such as the
    // Hebrew name alone, stays as it is.
    return text.isRightToLeft() != runsLeft && std::ranges::any_of(text, isOfLanguage)
               ? (runsLeft ? toLeft : toRight) + text
               : text;
}

QString ScreenModel::breakable(const QString& text, const QFont& font, double width) const {
    // The last pattern wants four more characters after the break: abcdefgh may be broken after a,
    // b, c or d, but not later.
    static const QRegularExpression word("\\S+"),
        places[] = {breakPlace("([@/])(?=\\w)"), breakPlace("([._-])(?=\\w)"), breakPlace("(\\X)(?=\\X{4})")};
    const QFontMetricsF metrics(font);
    const auto fits = [&](const QString& piece) { return metrics.horizontalAdvance(piece) <= width; };
    QString broken;
    qsizetype done = 0;
    for (auto words = word.globalMatch(text); words.hasNext();) {
        const QRegularExpressionMatch match = words.next();
        QString each = match.captured();
        for (const QRegularExpression& place : places)
            if (!std::ranges::all_of(each.split(zeroWidthSpace), fits))
                each.replace(place, "\\1" + QString(zeroWidthSpace));
        broken += text.sliced(done, match.capturedStart() - done) + each;
        done = match.capturedEnd();
    }
    return broken + text.sliced(done);
}

void ScreenModel::formatRanges(QQuickTextDocument* document, const QVariantList& ranges, double width) const {
    const std::u32string characters = document->textDocument()->toRawText().toStdU32String();
    // Ranges count whole characters, the cursor counts UTF-16 units, so each character before the
    // index that needs two units adds one. With an emoji in front, index 2 becomes 3. An index
    // outside the text is held at its ends.
    const auto position = [&](double index) {
        const auto end = characters.begin() + static_cast<int>(std::clamp<double>(index, 0, characters.size()));
        return static_cast<int>(end - characters.begin() +
                                std::count_if(characters.begin(), end, QChar::requiresSurrogates));
    };
    QTextCursor cursor(document->textDocument());
    cursor.select(QTextCursor::Document);
    // Clears what an earlier call has set, so that ranges that are gone leave no trace.
    cursor.setCharFormat({});
    for (const QVariant& each : ranges) {
        const QVariantMap range = each.toMap();
        QTextCharFormat format;
        if (range.contains("color")) format.setForeground(range["color"].value<QColor>());
        if (range.contains("pixels")) format.setProperty(QTextFormat::FontPixelSize, range["pixels"].toInt());
        if (range["bold"].toBool()) format.setFontWeight(QFont::DemiBold);
        if (range["italic"].toBool()) format.setFontItalic(true);
        cursor.setPosition(position(range["start"].toDouble()));
        cursor.setPosition(position(range["start"].toDouble() + range["length"].toDouble()), QTextCursor::KeepAnchor);
        // Merging lets overlapping ranges add up; where both set the same property, the later one
        // wins.
        cursor.mergeCharFormat(format);
    }

    // The breaks come after the formats, as they would shift the positions of the ranges behind
    // them. They are measured in the heavier weight, so that bold words of the default size fit
    // too.
    QFont font = document->textDocument()->defaultFont();
    font.setWeight(QFont::DemiBold);
    const QString broken = breakable(document->textDocument()->toPlainText(), font, width);
    // Going from the front keeps both texts in step: up to this index the document already equals
    // broken. The spaces go in singly so that the formats stay, and one that is there already is
    // not doubled.
    for (int index = 0; index < broken.size(); ++index) {
        if (broken[index] != zeroWidthSpace || document->textDocument()->characterAt(index) == zeroWidthSpace) continue;
        cursor.setPosition(index);
        cursor.insertText(zeroWidthSpace);
    }
}
