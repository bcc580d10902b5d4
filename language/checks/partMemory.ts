/** In characters. */
const mostKept = 2_000_000;

/** Stores results by text, for the texts that were used most recently. */
export class PartMemory<Facts> {
    private recent = new Map<string, Facts>();
    private older = new Map<string, Facts>();
    private length = 0;

    public of(text: string, find: () => Facts): Facts {
        const known = this.recent.get(text);
        if (known !== undefined) {
            return known;
        }
        const facts = this.older.get(text) ?? find();
        this.put(text, facts);
        return facts;
    }

    public put(text: string, facts: Facts): void {
        this.length += text.length;
        if (this.length > mostKept) {
            this.older = this.recent;
            this.recent = new Map();
            this.length = text.length;
        }
        // A substring may keep the whole script in memory. A copy doesn't.
        this.recent.set(` ${text}`.slice(1), facts);
    }
}
