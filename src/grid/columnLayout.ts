const narrowest = 40;
const widest = 2000;

/** The order, widths and positions of the columns. A column's place counts from the left; data uses the column's number in the source. */
export class ColumnLayout {
    /** The source's column number at each place. */
    public readonly order: number[];
    /** How many columns on the left don't scroll. */
    public frozen = 0;
    /** Increases with every change of widths and order. */
    public version = 0;
    /** The space before the first column, in pixels. */
    public margin = 0;
    /** By column number in the source. */
    private readonly widths: number[];
    private lefts: number[] = [];
    private readonly setByHand = new Set<number>();

    public constructor(widths: number[]) {
        this.widths = widths;
        this.order = widths.map((_, column) => column);
        this.place();
    }

    /** The number of columns, including hidden ones. */
    public get known(): number {
        return this.widths.length;
    }

    /** Adds new columns after all others. */
    public add(widths: readonly number[]): void {
        this.order.push(...widths.map((_, at) => this.known + at));
        this.widths.push(...widths);
        this.place();
    }

    public get count(): number {
        return this.order.length;
    }

    /** The left edge of the column at this place. After the last one, the total width. */
    public left(place: number): number {
        return this.margin + this.lefts[place]!;
    }

    public width(place: number): number {
        return this.widths[this.order[place]!]!;
    }

    public isSetByHand(place: number): boolean {
        return this.setByHand.has(this.order[place]!);
    }

    /** The widths set by the user, by column number in the source. */
    public get ownWidths(): ReadonlyMap<number, number> {
        return new Map([...this.setByHand].toSorted((one, other) => one - other).map((column) => [column, this.widths[column]!]));
    }

    /**
     * Restores the user's arrangement, by column numbers in the source. Columns missing from `order` are hidden, but at least one stays
     * visible.
     */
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

    /** The place of the column at this distance from the left edge, or of the nearest one. */
    public at(distance: number): number {
        let [low, high] = [0, this.count - 1];
        while (low < high) {
            const middle = Math.ceil((low + high) / 2);
            [low, high] = this.left(middle) <= distance ? [middle, high] : [low, middle - 1];
        }
        return low;
    }

    /** Sets widths by place. With `isByHand`, automatic fitting won't change them later. */
    public setWidths(widths: ReadonlyMap<number, number>, isByHand = false): void {
        for (const [place, width] of widths) {
            if (isByHand) {
                this.setByHand.add(this.order[place]!);
            }
            this.widths[this.order[place]!] = Math.round(Math.max(narrowest, Math.min(widest, width)));
        }
        this.place();
    }

    /** A column moved across the edge of the frozen columns becomes frozen or unfrozen. */
    public move(from: number, to: number): void {
        if (from < this.frozen && to >= this.frozen) {
            this.frozen -= 1;
        } else if (from >= this.frozen && to < this.frozen) {
            this.frozen += 1;
        }
        this.order.splice(to, 0, ...this.order.splice(from, 1));
        this.place();
    }

    /** By column number in the source. */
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

    /** Puts the column back before the first one that follows it in the source. */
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
