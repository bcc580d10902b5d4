import { expect, test } from "vitest";
import { TallScroll, type Scroller } from "./tallScroll.ts";

const page = 900;

/** Rounds to whole pixels and stays within its range, as a browser's scroller does. */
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

test.each([500, 100_000, 8_000_000, 240_000_000, 24_000_000_000])("every position in a table of %i pixels can be reached", (height) => {
    const { scroller, scroll } = scrollerOf();
    scroll.resize(height);
    const lowest = Math.max(0, height - page);
    for (const share of [0, 0.001, 0.3, 0.5, 0.77, 0.999, 1]) {
        const top = Math.round(lowest * share);
        scroll.to(top);
        expect(scroll.top).toBe(top);
        // The browser also reports scrolling caused by our own code.
        scroll.read();
        expect(scroll.top).toBe(top);
        // A turn of the wheel scrolls as far as in a short table.
        scroller.scrollTop += 240;
        scroll.read();
        expect(scroll.top).toBe(Math.min(lowest, top + 240));
        scroll.to(top);
        scroller.scrollTop -= 240;
        scroll.read();
        expect(scroll.top).toBe(Math.max(0, top - 240));
    }
    // The scroll bar is dragged to its ends.
    scroller.scrollTop = Infinity;
    scroll.read();
    expect(scroll.top).toBe(lowest);
    scroller.scrollTop = 0;
    scroll.read();
    expect(scroll.top).toBe(0);
    scroll.stop();
});

test("a growing table keeps its scroll position, and a shrinking one ends at its last row", () => {
    const { scroll } = scrollerOf();
    scroll.resize(10_000_000);
    scroll.to(5_000_000);
    scroll.resize(90_000_000);
    expect(scroll.top).toBe(5_000_000);
    scroll.resize(10_000);
    expect(scroll.top).toBe(10_000 - page);
    scroll.stop();
});
