/** How many blocks of rows may be sent before the receiver has used the first one. */
const blocksAhead = 4;

/** Pauses the sender of a statement's rows while the receiver is too far behind. All results of the statement share one brake. */
export class Brake {
    private free = blocksAhead;
    private resting: { until: Promise<void>; end: () => void } | undefined;

    /** Settles when more blocks may be sent; undefined if they may be sent now. */
    public get rest(): Promise<void> | undefined {
        if (this.free <= 0 && !this.resting) {
            let end!: () => void;
            const until = new Promise<void>((resolve) => {
                end = resolve;
            });
            this.resting = { until, end };
        }
        return this.resting?.until;
    }

    /** Call this when a block is sent. */
    public take(): void {
        this.free--;
    }

    /** Call this when the receiver has used a block. */
    public give(): void {
        this.free++;
        if (this.free > 0) {
            this.resting?.end();
            this.resting = undefined;
        }
    }
}
