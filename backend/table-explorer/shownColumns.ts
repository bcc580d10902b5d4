import type { EngineId } from "../../language/engines.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import { explorerProviders } from "./explorerProviders.ts";
import { binaryParts, mayBeLong } from "../binary-value/binaryParts.ts";
import { encodeApart, liesApart, shownText } from "../result-cache/sqliteTypeEncoding.ts";
import type { Cell, ResultColumn } from "../sessions/engineSession.ts";

/** In bytes. The window shows no more of a binary value. */
const shownBytes = 250;
/** One more character than the window shows, to detect that a text continues. */
const lettersRead = 501;
/** In bytes or characters. Without a key, the rest of a value can't be requested later, so more of it is read with its row. */
const readWithoutKey = 100_000;
/** The limit for complete values on one page, in characters. More would use too much memory. */
const mostWhole = 50_000_000;

export interface ShownRow {
    values: (string | null)[];
    /** The full lengths of truncated values. */
    cut: [column: number, length: number][];
}

/**
 * Selects rows in the form in which the window shows them: only the beginnings of files and long texts are read from the server. Key
 * columns are read in full. Without a key, so are the other columns, as long as there is enough memory.
 */
export class ShownColumns {
    /** The columns, followed by the lengths of long values, in the order that `read` expects. */
    public readonly select: readonly string[];
    private readonly count: number;
    private readonly long: readonly number[];
    private readonly whole: ReadonlySet<number>;
    /** The remaining space for complete values, in characters. */
    private room: number;

    /** `key` contains the columns that identify a row, in any order. Undefined if there is no key. */
    public constructor(
        engine: EngineId,
        columns: readonly ResultColumn[],
        key: readonly ResultColumn[] | undefined,
        hasWholeTexts = false,
    ) {
        const { part, length, size } = binaryParts[engine];
        const { beginning: beginningOf, uncut = (name) => name } = explorerProviders[engine];
        const names = columns.map(({ name }) => nameInSql(engine, name));
        this.count = columns.length;
        this.whole = new Set(columns.flatMap((column, at) => (key?.includes(column) ? [at] : [])));
        this.room = key ? 0 : mostWhole;
        this.long = columns.flatMap(({ type }, at) => (mayBeLong(type) && !this.whole.has(at) ? [at] : []));
        const beginning = (name: string): string => {
            const bytes = part(name, 1, key ? shownBytes : Math.min(readWithoutKey, size));
            // A SQLite column may contain any type. Numbers must not be truncated, and the beginning of an empty blob would be NULL.
            return engine === "sqlite"
                ? `CASE WHEN typeof(${name}) = 'blob' AND ${name} <> x'' THEN ${bytes} ELSE ${uncut(name)} END`
                : bytes;
        };
        this.select = [
            ...names.map((name, at) => {
                if (this.long.includes(at)) {
                    return beginning(name);
                }
                const isWhole = hasWholeTexts || this.whole.has(at);
                return (isWhole ? undefined : beginningOf?.(name, columns[at]!, key ? lettersRead : readWithoutKey + 1)) ?? uncut(name);
            }),
            ...this.long.map((at) => length(names[at]!)),
        ];
    }

    public read(row: readonly Cell[]): ShownRow {
        const cut: ShownRow["cut"] = [];
        const values = row.slice(0, this.count).map((value, column) => {
            const place = this.long.indexOf(column);
            const length = place >= 0 && value instanceof Uint8Array ? Number(row[this.count + place]) : 0;
            if (value === null || this.whole.has(column) || this.hasRoom(value, length)) {
                return shownText(value);
            }
            if (length > shownBytes) {
                cut.push([column, length]);
                return shownText(value.slice(0, shownBytes));
            }
            if (!liesApart(value)) {
                return shownText(value);
            }
            const { shown, whole } = encodeApart(value);
            cut.push([column, whole.length]);
            return shownText(shown);
        });
        return { values, cut };
    }

    /** Whether a value has been read in full and there is enough space for it. `length` is the length of a long binary value. */
    private hasRoom(value: string | Uint8Array, length: number): boolean {
        const isText = typeof value === "string";
        const isBegun = isText ? value.length > readWithoutKey : value.length < length;
        const size = isText ? value.length : value.length * 2;
        if (isBegun || size > this.room) {
            return false;
        }
        this.room -= size;
        return true;
    }
}
