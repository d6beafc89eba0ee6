.pragma library
.import "Items.js" as Items

// What a careful look at the pages of a picture would find.

const slack = 1;
const wordWrap = 1; // Text.WordWrap
const unfinishedText = /^[A-Z][A-Z0-9]*(_[A-Z0-9]+)+$|^[A-Z]{5,}$|\{(device|other)\}|%(\d\$)?@/; // a key, or an unfilled place

function intersection(a, b) {
    const x = Math.max(a.x, b.x), y = Math.max(a.y, b.y);
    return {x, y, width: Math.min(a.x + a.width, b.x + b.width) - x, height: Math.min(a.y + a.height, b.y + b.height) - y};
}

function boxOf(item, screen) {
    return item.mapToItem(screen, 0, 0, item.width, item.height);
}

// Where a text's letters are.
function inkOf(text, screen) {
    const room = text.width - text.contentWidth;
    const alignment = text.effectiveHorizontalAlignment;
    const x = alignment === Qt.AlignHCenter ? room / 2 : alignment === Qt.AlignRight ? room : 0;
    return text.mapToItem(screen, x, 0, text.contentWidth, text.height);
}

// Whether a line ends inside a word, where none may end.
function breaksWord(text) {
    const usual = text.wrapMode;
    if (usual)
        text.wrapMode = wordWrap;
    const breaks = text.contentWidth > text.width + slack;
    text.wrapMode = usual;
    return breaks;
}

// What is left of the box inside the views that scroll.
function inSight(box, item, screen) {
    const clipper = Items.around(item, outer => outer.clip);
    return clipper ? inSight(intersection(box, boxOf(clipper, screen)), clipper, screen) : box;
}

function isDrawn(item) {
    return item.opacity > 0 && !Items.around(item, outer => outer.opacity === 0);
}

function findInPage(screen, page) {
    const flaws = [];
    const items = Items.all(page).filter(isDrawn);
    const texts = items.filter(item => item.objectName === "words" && item.text !== "");
    const controls = items.filter(item => item.objectName === "control");
    const bounds = boxOf(page, screen);

    for (const text of texts) {
        const ink = inkOf(text, screen);
        if (text.truncated || text.contentHeight > text.height + slack || intersection(ink, bounds).width < ink.width - slack)
            flaws.push(`the text "${text.text}" is cut`);
        else if (breaksWord(text))
            flaws.push(`a word of "${text.text}" is broken`);
        if (unfinishedText.test(text.text))
            flaws.push(`"${text.text}" is no finished text`);
    }
    const marks = texts.map(text => ({item: text, name: text.text, box: inSight(inkOf(text, screen), text, screen)}));
    for (const cross of items.filter(item => item.objectName === "cross"))
        marks.push({item: cross, name: "Close", box: boxOf(cross, screen)});
    marks.forEach((a, index) => marks.slice(index + 1).forEach(b => {
        const shared = intersection(a.box, b.box);
        if (shared.width > slack && shared.height > slack && a.name !== b.name)
            flaws.push(`"${a.name}" and "${b.name}" overlap`);
    }));

    for (const control of controls) {
        const box = boxOf(control, screen);
        if (control.name === "")
            flaws.push("a button has no name");
        if (!control.mayScroll && inSight(box, control, screen).height < box.height - slack)
            flaws.push(`the button "${control.name}" is off the screen`);
    }
    for (const image of items.filter(item => item.objectName === "drawing" && item.missing))
        flaws.push(`there is no drawing for "${image.name}"`);
    for (const unknown of items.filter(item => item.objectName === "element" && !item.item))
        flaws.push(`nothing draws the kind "${unknown.element.kind}"`);
    return flaws;
}

// Pages that lie over each other, unless the lower one fills the screen.
function findOverlaps(screen, pages) {
    const cards = pages.filter(page => page.style !== "full").map(page => ({page, box: inSight(boxOf(page, screen), page, screen)}));
    return [].concat(...cards.map((a, index) => cards.slice(index + 1).filter(b => {
        const shared = intersection(a.box, b.box);
        return shared.width > slack && shared.height > slack;
    }).map(b => `the pages "${a.page.title}" and "${b.page.title}" overlap`)));
}

function find(screen, pages) {
    return [].concat(...pages.map(page => findInPage(screen, page)), findOverlaps(screen, pages));
}
