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
