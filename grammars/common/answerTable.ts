/** A power of two. A script asks for some thousand pairs again and again. */
const slots = 2 ** 14;

/**
 * Remembers a number for each place of a grammar and the token that came next there, as far as there is room: a pair takes
 * the slot of another. A parser asks more often than it does anything else, and a map would take it several times as long.
 */
export class AnswerTable {
    /** Of each slot its place, its signal and the answer, side by side in memory. */
    private readonly cells = new Int32Array(slots * 4).fill(-1);

    private slotOf(place: number, signal: number): number {
        return ((place ^ Math.imul(signal, 0x9e3779b1)) & (slots - 1)) * 4;
    }

    /** Gives 0 for a pair that isn't known. */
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
