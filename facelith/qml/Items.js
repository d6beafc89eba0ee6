.pragma library

// The item and all visible ones inside it, in reading order.
function all(item, found = []) {
    if (!item.visible)
        return found;
    found.push(item);
    for (let index = 0; index < item.children.length; ++index)
        all(item.children[index], found);
    return found;
}

// The nearest item around this one for which the test holds.
function around(item, test) {
    let outer = item.parent;
    while (outer && !test(outer))
        outer = outer.parent;
    return outer;
}

// Scrolls no further than it must to show the item, with that much room above and below it.
function reveal(view, item, above, below) {
    const top = item.mapToItem(view.contentItem, 0, 0).y;
    const wanted = Math.min(top - above, Math.max(view.contentY, top + item.height + below - view.height));
    view.contentY = Math.max(0, Math.min(wanted, view.contentHeight - view.height));
}
