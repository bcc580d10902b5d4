/** Browsers cap heights at 33,554,428 device pixels: 8.4 million CSS pixels at a scale of 4. */
const TALLEST = 8_000_000;
/** Near both ends, one pixel of the scroll bar corresponds to one pixel of the rows. */
const exact = 100_000;
/** The scroll bar is corrected when it has been still for this long (ms), since setting its position ends a scroll in progress. */
const rest = 200;

/** The parts of the scrolling element that are used here. */
export interface Scroller {
    scrollTop: number;
    clientHeight: number;
}

/** The scroll position in a table of any height. The wheel and keys scroll by pixels, the scroll bar by proportion. */
export class TallScroll {
    /** The table's pixel at the top of the visible area. */
    public top = 0;
    private readonly scroller: Scroller;
    private readonly setHeight: (height: number) => void;
    private seen = 0;
    private height = 0;
    private settling: ReturnType<typeof setTimeout> | undefined;

    /** `setHeight` sets the height of the scroller's content. */
    public constructor(scroller: Scroller, setHeight: (height: number) => void) {
        this.scroller = scroller;
        this.setHeight = setHeight;
    }

    public resize(height: number): void {
        if (height !== this.height) {
            this.height = height;
            this.setHeight(Math.min(height, TALLEST));
            this.settle();
        }
        const lowest = Math.max(0, height - this.scroller.clientHeight);
        if (this.top > lowest) {
            this.to(lowest);
        }
    }

    /** Reads where the user has scrolled to. */
    public read(): void {
        const { scrollTop: at, clientHeight: page } = this.scroller;
        const moved = at - this.seen;
        this.seen = at;
        if (this.height <= TALLEST) {
            this.top = at;
            return;
        }
        const isSmall = Math.abs(moved) < 3 * page;
        this.top = isSmall ? Math.max(0, Math.min(this.height - page, this.top + moved)) : this.map(at, TALLEST, this.height);
        if (isSmall && Math.abs(this.map(this.top, this.height, TALLEST) - at) > exact / 2) {
            this.to(this.top);
        } else {
            this.settle();
        }
    }

    public to(top: number): void {
        this.top = Math.max(0, Math.min(top, this.height - this.scroller.clientHeight));
        this.scroller.scrollTop = this.map(this.top, this.height, Math.min(this.height, TALLEST));
        this.seen = this.scroller.scrollTop;
    }

    public stop(): void {
        clearTimeout(this.settling);
    }

    private map(at: number, fromHeight: number, toHeight: number): number {
        const fromWay = fromHeight - this.scroller.clientHeight;
        const toWay = toHeight - this.scroller.clientHeight;
        if (fromHeight === toHeight || at <= exact) {
            return at;
        }
        return at >= fromWay - exact ? toWay - (fromWay - at) : exact + ((at - exact) * (toWay - 2 * exact)) / (fromWay - 2 * exact);
    }

    private settle(): void {
        this.stop();
        if (this.height > TALLEST) {
            this.settling = setTimeout(() => this.to(this.top), rest);
        }
    }
}
