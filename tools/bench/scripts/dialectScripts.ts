export interface Shape {
    /** How often the part that makes it long is there. */
    size: number;
    text: (size: number) => string;
}

/** What is measured of a dialect. */
export interface DialectScripts {
    /** An everyday statement with all that ends it. Each number gives another one. */
    statement: (number: number) => string;
    /** A statement with a mistake, as it stands there while somebody types. */
    unfinished: string;
    /** Legal texts that are hard on a parser, by name. */
    shapes: Record<string, Shape>;
}

/** Joins what each number from 0 gives. */
export const repeat = (count: number, part: (index: number) => string, separator = ""): string =>
    Array.from({ length: count }, (_, index) => part(index)).join(separator);

/** Picks by chance, but the same each time: `pick` takes the next choice from the number. */
export function choices(number: number): <Item>(items: readonly Item[]) => Item {
    let state = Math.imul(number + 1, 0x9e3779b1);
    return (items) => {
        state = Math.imul(state ^ (state >>> 15), 0x85ebca6b) + 0x6d2b79f5;
        return items[(state >>> 8) % items.length]!;
    };
}
