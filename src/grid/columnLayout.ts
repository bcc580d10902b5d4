const narrowest = 40;
const widest = 2000;

/** Where the columns stand. A column's place is its number from the left; the source's own number stays with its data. */
export class ColumnLayout {
    /** The source's number of the column at each place. */
    public readonly order: number[];
    /** How many at the left stay in sight. */
    public frozen = 0;
    /** Grows with every change of widths and order. */
    public version = 0;
    /** What stands in front of the first column. */
    public margin = 0;
    /** By the source's numbers. */
    private readonly widths: number[];
    private lefts: number[] = [];
    private readonly setByHand = new Set<number>();

    public constructor(widths: number[]) {
        this.widths = widths;
        this.order = widths.map((_, column) => column);
        this.place();
    }

    /** With those that are hidden. */
    public get known(): number {
        return this.widths.length;
    }

    /** New columns stand behind all others. */
    public add(widths: readonly number[]): void {
        this.order.push(...widths.map((_, at) => this.known + at));
        this.widths.push(...widths);
        this.place();
    }

    public get count(): number {
        return this.order.length;
    }

    /** The left edge of the column at this place; behind the last one, the width of all. */
    public left(place: number): number {
        return this.margin + this.lefts[place]!;
    }

    public width(place: number): number {
        return this.widths[this.order[place]!]!;
    }

    public isSetByHand(place: number): boolean {
        return this.setByHand.has(this.order[place]!);
    }

    /** What the user has set, by the source's numbers. */
    public get ownWidths(): ReadonlyMap<number, number> {
        return new Map([...this.setByHand].toSorted((one, other) => one - other).map((column) => [column, this.widths[column]!]));
    }

    /** Puts the columns as the user has left them, by the source's numbers. Those that `order` lacks are hidden; one always stays. */
    public restore(order: readonly number[], frozen: number, widths: ReadonlyMap<number, number>): void {
        if (order.length > 0) {
            this.order.splice(0, Infinity, ...order);
        }
        this.frozen = Math.min(frozen, this.count);
        widths.forEach((width, column) => {
            this.widths[column] = width;
            this.setByHand.add(column);
        });
        this.place();
    }

    public get frozenWidth(): number {
        return this.left(this.frozen);
    }

    public get totalWidth(): number {
        return this.left(this.count);
    }

    /** The place of the column at a distance from the left edge; the nearest one if there is none. */
    public at(distance: number): number {
        let [low, high] = [0, this.count - 1];
        while (low < high) {
            const middle = Math.ceil((low + high) / 2);
            [low, high] = this.left(middle) <= distance ? [middle, high] : [low, middle - 1];
        }
        return low;
    }

    /** By their places. What the user has set stays when the content asks for more. */
    public setWidths(widths: ReadonlyMap<number, number>, isByHand = false): void {
        for (const [place, width] of widths) {
            if (isByHand) {
                this.setByHand.add(this.order[place]!);
            }
            this.widths[this.order[place]!] = Math.round(Math.max(narrowest, Math.min(widest, width)));
        }
        this.place();
    }

    /** A column that passes the edge of the frozen ones becomes one of them, or ceases to be. */
    public move(from: number, to: number): void {
        if (from < this.frozen && to >= this.frozen) {
            this.frozen -= 1;
        } else if (from >= this.frozen && to < this.frozen) {
            this.frozen += 1;
        }
        this.order.splice(to, 0, ...this.order.splice(from, 1));
        this.place();
    }

    /** By the source's numbers. */
    public get hidden(): number[] {
        return [...this.widths.keys()].filter((column) => !this.order.includes(column));
    }

    public hide(column: number): void {
        const place = this.order.indexOf(column);
        if (place >= 0 && this.count > 1) {
            this.order.splice(place, 1);
            this.frozen -= place < this.frozen ? 1 : 0;
            this.place();
        }
    }

    /** The column comes back before the first one that follows it in the source. */
    public readonly unhide = (column: number): void => {
        if (!this.order.includes(column)) {
            const next = this.order.findIndex((other, place) => place >= this.frozen && other > column);
            this.order.splice(next < 0 ? this.count : next, 0, column);
            this.place();
        }
    };

    private place(): void {
        this.version += 1;
        let left = 0;
        this.lefts = [0, ...this.order.map((column) => (left += this.widths[column]!))];
    }
}
