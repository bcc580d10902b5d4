/** How many blocks of a statement's rows may be on their way to whoever takes them. */
const blocksAhead = 4;

/** Lets a sender rest when it is too far ahead, whichever of its results it sends. */
export class Brake {
    private free = blocksAhead;
    private resting: { until: Promise<void>; end: () => void } | undefined;

    /** Settles when more may be sent; nothing when that is now. */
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

    /** A block is sent. */
    public take(): void {
        this.free--;
    }

    /** A block has been used. */
    public give(): void {
        this.free++;
        if (this.free > 0) {
            this.resting?.end();
            this.resting = undefined;
        }
    }
}
