import type { EngineId } from "../../language/engines.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import { engineTypes } from "../cross-engine/engineTypes.ts";
import type { GuessedColumn, OfferedType } from "./requests.ts";

/** The types offered if the guess isn't what the user wants. */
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

/** Engines where a text of any length costs nothing. In the others, a text column without a limit can't be indexed. */
const hasFreeTexts: Partial<Record<EngineId, true>> = { pgsql: true, sqlite: true };
const roomyLengths = [50, 100, 255, 1000, 4000];

/** Whether the engine has no such type and stores the values as texts. */
const isHeldAsText = (engine: EngineId, type: CanonicalType): boolean =>
    type.kind !== "text" && engineTypes[engine].toCanonical(engineTypes[engine].fromCanonical(type)).kind === "text";

/** Returns a type that suits the engine, with some room to spare: later rows may be longer than those in the first file. */
function suitable(engine: EngineId, { type, isUtc }: Pick<GuessedColumn, "type" | "isUtc">): CanonicalType {
    if (type.kind === "timestamp" && isUtc && isHeldAsText(engine, type)) {
        return { ...type, hasZone: false };
    }
    if (type.kind !== "text" || type.length === undefined) {
        return type;
    }
    const { length } = type;
    const roomy = hasFreeTexts[engine] ? undefined : roomyLengths.find((room) => room >= length);
    return roomy === undefined ? { kind: "text" } : { ...type, length: roomy };
}

/** Returns the types offered for each new column, with the guess first. */
export function offeredTypes(engine: EngineId, guesses: readonly Pick<GuessedColumn, "type" | "isUtc">[]): OfferedType[][] {
    const write = (type: CanonicalType): OfferedType => ({ type, written: engineTypes[engine].fromCanonical(type) });
    const usual = usualTypes.filter((type) => !isHeldAsText(engine, type)).map(write);
    return guesses.map((guess) => {
        const all = [write(suitable(engine, guess)), ...usual];
        return all.filter(({ written }, at) => all.findIndex((other) => other.written === written) === at);
    });
}
