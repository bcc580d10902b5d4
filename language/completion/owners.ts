import type { Offer, Owner } from "./completion.ts";

/** Columns that exist in several sources are qualified, or the server wouldn't know which one is meant. */
export function withOwners(offers: readonly Offer[]): Offer[] {
    const owners = new Map<string, Owner[]>();
    for (const { text, of } of offers) {
        const key = text.toUpperCase();
        owners.set(key, [...(owners.get(key) ?? []), ...(of ? [of] : [])]);
    }
    return offers.map((offer) => {
        const { text, written = text, of } = offer;
        // A function or a keyword may have the name of a column.
        const isClear = !of || owners.get(text.toUpperCase())!.every((other) => other.name === of.name || other.distance > of.distance);
        return isClear ? offer : { ...offer, text: `${of.name}.${text}`, written: `${of.name}.${written}` };
    });
}

/** Few people read beyond the fifth suggestion. */
const lastSeen = 4;

/** Moves likely functions up that would otherwise come after a long list of columns or variables. */
export function withFunctions(offers: readonly Offer[]): Offer[] {
    const moved = [...offers];
    const functions = offers.filter(({ latest }) => latest !== undefined).toSorted((one, other) => one.latest! - other.latest!);
    for (const offer of functions) {
        const from = moved.indexOf(offer);
        let to = from;
        while (to > offer.latest! && /^(?:column|variable)$/.test(moved[to - 1]!.kind)) {
            to--;
        }
        if (moved.slice(0, to).every(({ kind }) => kind === "table")) {
            // Many aliases begin with the same letter.
            to = Math.min(to, lastSeen);
        }
        moved.splice(to, 0, ...moved.splice(from, 1));
    }
    return moved;
}
