export interface Found<Item> {
    item: Item;
    /** The indexes of the label's matching letters, counted from 0. */
    marks: number[];
}

const beginsWord = (label: string, at: number): boolean => at === 0 || /[\s_.:/-].|[\p{Ll}\d]\p{Lu}/u.test(label.slice(at - 1, at + 1));

/** Finds each letter at its next place. With `atWords`, a word that starts with the letter is preferred. */
function letterByLetter(label: string, wanted: string, atWords: boolean): number[] | undefined {
    const text = [...label.toLowerCase()];
    const marks: number[] = [];
    for (const letter of wanted) {
        const from = (marks.at(-1) ?? -1) + 1;
        const places = text.flatMap((other, at) => (at >= from && other === letter ? [at] : []));
        const [next] = places;
        if (next === undefined) {
            return undefined;
        }
        marks.push((atWords ? places.find((at) => beginsWord(label, at)) : undefined) ?? next);
    }
    return marks;
}

/** Finds all letters in order. The best matches are consecutive letters and starts of words. Returns undefined if a letter is missing. */
function fit(label: string, wanted: string): { score: number; marks: number[] } | undefined {
    const together = label.toLowerCase().indexOf(wanted);
    if (together >= 0) {
        const marks = Array.from(wanted, (_, at) => together + at);
        return { marks, score: (beginsWord(label, together) ? 1500 : 1000) - together };
    }
    const letters = wanted.replaceAll(" ", "");
    const marks = letterByLetter(label, letters, true) ?? letterByLetter(label, letters, false);
    return marks && { marks, score: marks.filter((at) => beginsWord(label, at)).length };
}

/** Returns the items whose labels match the typed text, best first. Without any text, returns all items in their own order. */
export function search<Item extends { label: string }>(items: readonly Item[], typed: string, most: number): Found<Item>[] {
    const wanted = typed.trim().toLowerCase();
    if (wanted === "") {
        return items.slice(0, most).map((item) => ({ item, marks: [] }));
    }
    return items
        .flatMap((item) => {
            const found = fit(item.label, wanted);
            return found ? [{ item, ...found }] : [];
        })
        .toSorted((one, other) => other.score - one.score || one.item.label.length - other.item.label.length)
        .slice(0, most);
}
