/** Must be a power of two. A script looks up a few thousand pairs over and over. */
const slots = 2 ** 14;

/**
 * A fixed-size cache of numbers, by a place in the grammar and the token that came next there. Pairs that share a slot overwrite each
 * other. The parser looks things up here more often than it does anything else, and a `Map` would take several times as long.
 */
export class AnswerTable {
    /** The place, signal and answer of each slot, next to each other in memory. */
    private readonly cells = new Int32Array(slots * 4).fill(-1);

    private slotOf(place: number, signal: number): number {
        return ((place ^ Math.imul(signal, 0x9e3779b1)) & (slots - 1)) * 4;
    }

    /** Returns 0 for an unknown pair. */
    public get(place: number, signal: number): number {
        const slot = this.slotOf(place, signal);
        return this.cells[slot] === place && this.cells[slot + 1] === signal ? this.cells[slot + 2]! : 0;
    }

    public set(place: number, signal: number, answer: number): void {
        const slot = this.slotOf(place, signal);
        this.cells[slot] = place;
        this.cells[slot + 1] = signal;
        this.cells[slot + 2] = answer;
    }
}
