import type { EngineId } from "../../language/engines.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import { engineTypes } from "../cross-engine/engineTypes.ts";
import type { OfferedType } from "./requests.ts";

/** What people choose among where a guess isn't what they want. */
const usualTypes: CanonicalType[] = [
    { kind: "text" },
    { kind: "integer", bits: 32 },
    { kind: "integer", bits: 64 },
    { kind: "decimal", precision: 18, scale: 2 },
    { kind: "decimal", precision: 18, scale: 6 },
    { kind: "float", bits: 64 },
    { kind: "boolean" },
    { kind: "date" },
    { kind: "timestamp" },
    { kind: "timestamp", hasZone: true },
    { kind: "time" },
    { kind: "uuid" },
    { kind: "json" },
    { kind: "binary" },
];

/** In these a text of any length costs nothing. Elsewhere one without a limit can't have an index. */
const hasFreeTexts: Partial<Record<EngineId, true>> = { pgsql: true, sqlite: true };
const roomyLengths = [50, 100, 255, 1000, 4000];

/** Leaves a column of texts some room: later rows will be longer than those of the first file. */
function withRoom(engine: EngineId, type: CanonicalType): CanonicalType {
    if (type.kind !== "text" || type.length === undefined) {
        return type;
    }
    const { length } = type;
    const roomy = hasFreeTexts[engine] ? undefined : roomyLengths.find((room) => room >= length);
    return { kind: "text", ...(roomy !== undefined && { length: roomy }) };
}

/** For each guess the types of a new column, the guessed one first. */
export function offeredTypes(engine: EngineId, guesses: readonly CanonicalType[]): OfferedType[][] {
    const write = (type: CanonicalType): OfferedType => ({ type, written: engineTypes[engine].fromCanonical(type) });
    const usual = usualTypes.map(write);
    return guesses.map((guess) => {
        const all = [write(withRoom(engine, guess)), ...usual];
        return all.filter(({ written }, at) => all.findIndex((other) => other.written === written) === at);
    });
}
