import { expect, test } from "vitest";
import { TallScroll, type Scroller } from "./tallScroll.ts";

const page = 900;

/** Keeps to its range and to whole pixels, as a browser's does. */
function scrollerOf(): { scroller: Scroller; scroll: TallScroll } {
    let range = 0;
    let top = 0;
    const scroller: Scroller = {
        clientHeight: page,
        get scrollTop() {
            return top;
        },
        set scrollTop(wanted) {
            top = Math.round(Math.max(0, Math.min(range - page, wanted)));
        },
    };
    const scroll = new TallScroll(scroller, (height) => {
        range = height;
    });
    return { scroller, scroll };
}

test.each([500, 100_000, 8_000_000, 240_000_000, 24_000_000_000])("a table of %i pixels is reached everywhere", (height) => {
    const { scroller, scroll } = scrollerOf();
    scroll.resize(height);
    const lowest = Math.max(0, height - page);
    for (const share of [0, 0.001, 0.3, 0.5, 0.77, 0.999, 1]) {
        const top = Math.round(lowest * share);
        scroll.to(top);
        expect(scroll.top).toBe(top);
        // The browser tells of the move that we made ourselves.
        scroll.read();
        expect(scroll.top).toBe(top);
        // A turn of the wheel moves as far as in any short table.
        scroller.scrollTop += 240;
        scroll.read();
        expect(scroll.top).toBe(Math.min(lowest, top + 240));
        scroll.to(top);
        scroller.scrollTop -= 240;
        scroll.read();
        expect(scroll.top).toBe(Math.max(0, top - 240));
    }
    // The bar, dragged to its ends.
    scroller.scrollTop = Infinity;
    scroll.read();
    expect(scroll.top).toBe(lowest);
    scroller.scrollTop = 0;
    scroll.read();
    expect(scroll.top).toBe(0);
    scroll.stop();
});

test("a table that grows stays where it is, and one that shrinks ends at its last row", () => {
    const { scroll } = scrollerOf();
    scroll.resize(10_000_000);
    scroll.to(5_000_000);
    scroll.resize(90_000_000);
    expect(scroll.top).toBe(5_000_000);
    scroll.resize(10_000);
    expect(scroll.top).toBe(10_000 - page);
    scroll.stop();
});
