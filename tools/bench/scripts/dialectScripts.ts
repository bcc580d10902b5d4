export interface Shape {
    /** How often the repeated part occurs. */
    size: number;
    text: (size: number) => string;
}

/** The texts to measure for a dialect. */
export interface DialectScripts {
    /** An everyday statement with its separator. Each number gives a different one. */
    statement: (number: number) => string;
    /** A statement with a mistake, as it looks while someone is typing. */
    unfinished: string;
    /** Valid texts that are difficult for a parser, by name. */
    shapes: Record<string, Shape>;
}

/** Joins the parts for the numbers from 0. */
export const repeat = (count: number, part: (index: number) => string, separator = ""): string =>
    Array.from({ length: count }, (_, index) => part(index)).join(separator);

/** Random choices that are the same for the same number. */
export function choices(number: number): <Item>(items: readonly Item[]) => Item {
    let state = Math.imul(number + 1, 0x9e3779b1);
    return (items) => {
        state = Math.imul(state ^ (state >>> 15), 0x85ebca6b) + 0x6d2b79f5;
        return items[(state >>> 8) % items.length]!;
    };
}
