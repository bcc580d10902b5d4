// Typed values that a server would change without an error. They are refused before anything is sent.
import type { EngineId } from "../../language/engines.ts";
import { engineTypes } from "../cross-engine/engineTypes.ts";
import { valueLoss } from "../data-compare/valueLoss.ts";
import { mayBeThousands, withoutNoise } from "../data-import/writtenNumbers.ts";
import type { Cell } from "../sessions/engineSession.ts";
import { booleanSql } from "../sqlValues.ts";
import type { ExplorerColumn } from "./requests.ts";
import type { ValueColumn } from "./tableExplorerProvider.ts";

const quoted = (value: string): string => `"${value.slice(0, 40)}${value.length > 40 ? "…" : ""}"`;

const number = /^\s*[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?\s*$/i;

/** SQL Server reads 12,5 as 125 in an amount of money, "-" as 0, and 5 as true. */
export function refuseOtherNumber({ kind }: ValueColumn, value: string): void {
    if ((kind === "integer" || kind === "number") && !number.test(value)) {
        throw new Error(`${quoted(value)} isn't a number. Write only its digits and a point, as in 1234.5.`);
    }
    if (kind === "boolean" && booleanSql("mssql", value) === undefined) {
        throw new Error(`${quoted(value)} is neither true nor false. Write 1 or 0.`);
    }
}

/** SQLite would store 12,5 as a text. */
export function refuseComma({ kind, storage, isAssigned = false }: ValueColumn, value: string): void {
    const isNumber = isAssigned && (kind === "integer" || kind === "number") && storage !== "text";
    if (isNumber && /^\s*[-+]?[\d.]+,\d+\s*$/.test(value)) {
        throw new Error(`${quoted(value)} could be read as different numbers. Write it with a point, as in 12.5.`);
    }
}

/**
 * Servers read 01/02/2027 by their settings, and 10:30 or 010227 as some day in another year. As a time of day, MySQL reads 1030 as ten
 * minutes past midnight, and SQL Server as midnight in the year 1030.
 */
export function refuseUnclearTime({ kind }: ValueColumn, value: NonNullable<Cell>): void {
    if (kind === "time" && typeof value === "string" && /^\s*\d+(?:[.,]\d+)?\s*$/.test(value)) {
        throw new Error(`${quoted(value)} could be read as different times. Write it with a colon, as in 10:30.`);
    }
    const isDay = kind === "date" || kind === "timestamp" || kind === "instant";
    if (isDay && typeof value === "string" && /^\s*(?:\d{1,3}(?!\d|[ -]?[a-z]{3})|\d{6}(?:\d{6})?(?![\d-]))/i.test(value)) {
        throw new Error(`${quoted(value)} could be read as different days. Write the year first, as in 2027-01-31.`);
    }
}

/** Refuses values that the column would round, cut or store with other letters. */
export function refuseLoss(engine: EngineId, { name, codePage, ...column }: ExplorerColumn, value: string): void {
    const type = column.wholeType ?? column.type;
    const canonical = engineTypes[engine].toCanonical(type);
    const loses = engine === "sqlite" ? undefined : valueLoss(engine, canonical, codePage);
    // Fractions of a second and the last digits of a float are rounded everywhere, as people expect.
    const isRounded = canonical.kind === "float" || canonical.kind === "time" || canonical.kind === "timestamp";
    const isWhole = canonical.kind === "integer" || (canonical.kind === "decimal" && canonical.scale === 0);
    if (loses && (loses(isRounded ? value.replace(/\.\d+/, "") : withoutNoise(value)) || (isWhole && mayBeThousands(value)))) {
        throw new Error(
            canonical.kind === "text"
                ? `${name} can't store all letters of ${quoted(value)}. A column of type ${engine === "oracle" ? "NVARCHAR2" : "nvarchar"} can.`
                : `${name} can't store ${quoted(value)} unchanged, because its type is ${type}.`,
        );
    }
}
