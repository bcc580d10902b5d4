/*
 * Lets the user drag a tab along its strip, from the press until release, cancel or Escape. The
 * tabs' places are measured once at the start. Each movement then works out the new index and
 * shifts the tabs by styles alone, and `onMove` is called at most once, at the end.
 */
import type { PointerEvent } from "react";

/** In pixels. A smaller movement counts as a click. */
const slack = 5;

/** Moves a tab within its strip while the pointer is down. Escape cancels. React renders only at the end. */
export function dragTab(down: PointerEvent<HTMLElement>, onMove: (from: number, to: number) => void): void {
    const strip = down.currentTarget;
    const tabs = [...strip.querySelectorAll<HTMLElement>(":scope > .tab")];
    const from = tabs.findIndex((tab) => tab.contains(down.target as Node));
    if (down.button !== 0 || from < 0) {
        return;
    }
    const places = tabs.map((tab) => tab.offsetLeft);
    const width = tabs[from]!.offsetWidth;
    const scrolled = strip.scrollLeft;
    const stop = new AbortController();
    let to = from;
    let isDragged = false;

    function move({ clientX }: globalThis.PointerEvent): void {
        // Includes what the strip has scrolled since the press, so the tab stays under the
        // pointer.
        const by = clientX - down.clientX + strip.scrollLeft - scrolled;
        if (!isDragged && Math.abs(by) < slack) {
            return;
        }
        isDragged = true;
        strip.dataset.dragging = "";
        const middle = places[from]! + by + width / 2;
        // Counts the other tabs whose middle is further left. With tabs 100 wide at 0, 100 and
        // 200, dragging the first by 120 puts its middle at 170, past 150 but not 250, so `to` is
        // 1.
        to = places.filter((place, at) => at !== from && place + tabs[at]!.offsetWidth / 2 < middle).length;
        for (const [at, tab] of tabs.entries()) {
            const makesRoom = at > from && at <= to ? -width : at < from && at >= to ? width : 0;
            tab.style.translate = `${at === from ? by : makesRoom}px`;
            tab.style.zIndex = at === from ? "1" : "";
        }
    }
    function end(isKept: boolean): void {
        // Removes all four listeners together.
        stop.abort();
        delete strip.dataset.dragging;
        for (const tab of tabs) {
            tab.style.translate = "";
            tab.style.zIndex = "";
        }
        if (isKept && isDragged && to !== from) {
            onMove(from, to);
        }
    }
    const { signal } = stop;
    addEventListener("pointermove", move, { signal });
    addEventListener("pointerup", () => end(true), { signal });
    addEventListener("pointercancel", () => end(false), { signal });
    addEventListener("keydown", ({ key }) => key === "Escape" && end(false), { signal, capture: true });
}
