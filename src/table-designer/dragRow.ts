/**
 * Lets the user drag a row to another place. When the row is released, `drop` gets the number of rows that it moved down, or a negative
 * number for up.
 */
export function dragRow(down: PointerEvent, row: HTMLTableRowElement, drop: (by: number) => void): void {
    const rows = [...row.parentElement!.children] as HTMLTableRowElement[];
    const from = rows.indexOf(row);
    const drawn = new AbortController();
    let by = 0;
    const mark = (): void =>
        rows.forEach((other, at) => {
            const isThere = by !== 0 && at === from + by;
            if (isThere) {
                other.dataset["drop"] = by < 0 ? "above" : "below";
            } else {
                delete other.dataset["drop"];
            }
        });
    row.setPointerCapture(down.pointerId);
    row.addEventListener(
        "pointermove",
        ({ clientY }) => {
            const under = rows.findIndex((other) => other.getBoundingClientRect().bottom > clientY);
            by = (under < 0 ? rows.length - 1 : under) - from;
            mark();
        },
        { signal: drawn.signal },
    );
    row.addEventListener(
        "lostpointercapture",
        () => {
            drawn.abort();
            const way = by;
            by = 0;
            mark();
            if (way !== 0) {
                drop(way);
            }
        },
        { signal: drawn.signal },
    );
}
