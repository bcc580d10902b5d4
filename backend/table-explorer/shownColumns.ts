import type { EngineId } from "../../language/engines.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import { explorerProviders } from "./explorerProviders.ts";
import { binaryParts, mayBeLong } from "../binary-value/binaryParts.ts";
import { encodeApart, liesApart, shownText } from "../result-cache/sqliteTypeEncoding.ts";
import type { Cell, ResultColumn } from "../sessions/engineSession.ts";

/** In bytes; the window shows no more of a binary value. */
const shownBytes = 250;
/** One more than the window shows of a text, so that it can be seen to go on. */
const lettersRead = 501;
/** In bytes or letters. Without a key nothing can ask for the rest of a value, so more of it comes with its row. */
const readWithoutKey = 100_000;
/** So many characters of whole values come with one page; more would fill the memory. */
const mostWhole = 50_000_000;

export interface ShownRow {
    values: (string | null)[];
    /** The whole lengths of the values that were cut. */
    cut: [column: number, length: number][];
}

/**
 * Selects rows as the window shows them: only the beginnings of files and long texts leave the server. The key's columns come
 * whole, and so do other values where no key could ask for the rest, as far as there is room for them.
 */
export class ShownColumns {
    /** Columns and lengths, in the order in which `read` expects them. */
    public readonly select: readonly string[];
    private readonly count: number;
    private readonly long: readonly number[];
    private readonly whole: ReadonlySet<number>;
    /** For whole values, in characters. */
    private room: number;

    /** `key` has those of the columns that tell a row from others, in any order; nothing where none do. */
    public constructor(
        engine: EngineId,
        columns: readonly ResultColumn[],
        key: readonly ResultColumn[] | undefined,
        hasWholeTexts = false,
    ) {
        const { part, length } = binaryParts[engine];
        const names = columns.map(({ name }) => nameInSql(engine, name));
        this.count = columns.length;
        this.whole = new Set(columns.flatMap((column, at) => (key?.includes(column) ? [at] : [])));
        this.room = key ? 0 : mostWhole;
        this.long = columns.flatMap(({ type }, at) => (mayBeLong(type) && !this.whole.has(at) ? [at] : []));
        const beginning = (name: string): string => {
            const bytes = part(name, 1, key ? shownBytes : readWithoutKey);
            // There a column may hold anything, a number isn't cut, and the beginning of no bytes is NULL.
            return engine === "sqlite" ? `CASE WHEN typeof(${name}) = 'blob' AND ${name} <> x'' THEN ${bytes} ELSE ${name} END` : bytes;
        };
        this.select = [
            ...names.map((name, at) => {
                if (this.long.includes(at)) {
                    return beginning(name);
                }
                const isWhole = hasWholeTexts || this.whole.has(at);
                return (
                    (isWhole
                        ? undefined
                        : explorerProviders[engine].beginning?.(name, columns[at]!, key ? lettersRead : readWithoutKey + 1)) ?? name
                );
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

    /** Whether a value is here as a whole and stays so. `length` is that of a long binary one. */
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
