import QtQuick

// Its elements over each other: each in the middle, or at the frame that its owner has given it.
Kind {
    id: kind

    implicitHeight: {
        let height = 0;
        for (let index = 0; index < children.length; ++index) {
            const slot = children[index] as Element;
            if (slot?.visible)
                height = Math.max(height, slot.p.frame ? slot.p.frame.y + slot.p.frame.height : slot.implicitHeight);
        }
        return height;
    }

    Repeater {
        model: kind.element.items
        Element {
            x: p.frame?.x ?? 0
            y: p.frame?.y ?? Math.round((kind.implicitHeight - implicitHeight) / 2)
            width: Math.min(p.frame?.width ?? Infinity, kind.width - x)
            body: kind.body
            place: kind.place
        }
    }
}
