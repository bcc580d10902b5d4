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

export interface ShownRow {
    values: (string | null)[];
    /** The whole lengths of the values that were cut. */
    cut: [column: number, length: number][];
}

/**
 * Selects rows as the window shows them: only the beginnings of files and long texts leave the server. The key's columns come
 * whole, and so do all columns where no key could ask for the rest.
 */
export class ShownColumns {
    /** Columns and lengths, in the order in which `read` expects them. */
    public readonly select: readonly string[];
    private readonly count: number;
    private readonly long: readonly number[];
    private readonly whole: ReadonlySet<number>;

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
        this.whole = new Set(columns.flatMap((column, at) => (!key || key.includes(column) ? [at] : [])));
        this.long = columns.flatMap(({ type }, at) => (mayBeLong(type) && !this.whole.has(at) ? [at] : []));
        const beginning = (name: string): string => {
            const bytes = part(name, 1, shownBytes);
            // There a column may hold anything, a number isn't cut, and the beginning of no bytes is NULL.
            return engine === "sqlite" ? `CASE WHEN typeof(${name}) = 'blob' AND ${name} <> x'' THEN ${bytes} ELSE ${name} END` : bytes;
        };
        this.select = [
            ...names.map((name, at) => {
                if (this.long.includes(at)) {
                    return beginning(name);
                }
                const isWhole = hasWholeTexts || this.whole.has(at);
                return (isWhole ? undefined : explorerProviders[engine].beginning?.(name, columns[at]!, lettersRead)) ?? name;
            }),
            ...this.long.map((at) => length(names[at]!)),
        ];
    }

    public read(row: readonly Cell[]): ShownRow {
        const cut: ShownRow["cut"] = [];
        const values = row.slice(0, this.count).map((value, column) => {
            const place = this.long.indexOf(column);
            const length = place >= 0 && value instanceof Uint8Array ? Number(row[this.count + place]) : 0;
            if (length > shownBytes) {
                cut.push([column, length]);
                return shownText(value);
            }
            if (value === null || this.whole.has(column) || !liesApart(value)) {
                return shownText(value);
            }
            const { shown, whole } = encodeApart(value);
            cut.push([column, whole.length]);
            return shownText(shown);
        });
        return { values, cut };
    }
}
