import { nameInSql } from "../../../language/sqlNames.ts";
import { openSqliteSession } from "../../query-engine-adapters/sqliteSession.ts";
import type { CanonicalType } from "../../cross-engine/canonicalType.ts";
import type { ImportColumn } from "../importTypes.ts";
import { openWriter } from "./openWriter.ts";
import { deletedByTrigger, gatherRows, type OpenRowWriter, type RefusedRow, type Row } from "./rowWriter.ts";

type Value = string | number | bigint | Uint8Array | null;

/** The declared type decides what happens to texts that look like numbers. */
type Affinity = "none" | "text" | "number" | "real";
const affinityOf = (type: string): Affinity => {
    if (!/int/i.test(type)) {
        if (/char|clob|text/i.test(type)) {
            return "text";
        }
        if (type === "" || /blob/i.test(type)) {
            return "none";
        }
        if (/real|floa|doub/i.test(type)) {
            return "real";
        }
    }
    return "number";
};

const number = /^\s*[-+]?(?:\d+\.?\d*|\.\d+)(?:e[-+]?\d+)?\s*$/i;
/** Every number with up to 15 digits keeps all of them. */
const surelyKept = 15;

/** Returns the significant digits, which show whether two texts are the same number. */
const digitsOf = (text: string): string =>
    text
        .replace(/e.*$/i, "")
        .replaceAll(/^[^1-9]+|\D/g, "")
        .replace(/0+$/, "");

/** Returns what a column stores for a text that looks like a number. */
function asNumber(text: string, affinity: Affinity): number | bigint {
    const trimmed = text.trim();
    if (affinity !== "real" && /^[-+]?\d+$/.test(trimmed)) {
        const whole = BigInt(trimmed.replace("+", ""));
        if (BigInt.asIntN(64, whole) === whole) {
            return whole;
        }
    }
    return Number(trimmed);
}

/** Values of these types never look like numbers. */
const neverNumbers = new Set<CanonicalType["kind"]>(["date", "time", "timestamp", "uuid"]);

/** Converts a value into what SQLite should store, or explains why it can't be stored. */
function valueFor({ type: { kind } }: ImportColumn, affinity: Affinity): (value: string) => Value | { why: string } {
    if (kind === "binary") {
        return (value) => Buffer.from(value, "hex");
    }
    if (kind === "boolean") {
        return (value) => (value === "true" ? 1 : value === "false" ? 0 : value);
    }
    const isNumber = kind === "integer" || kind === "decimal" || kind === "float";
    if (affinity === "text" || (affinity === "none" && !isNumber) || neverNumbers.has(kind)) {
        return (value) => value;
    }
    return (value) => {
        // The column converts the text into a number itself, if it stores numbers.
        if (isNumber && affinity !== "none" && value.length <= surelyKept) {
            return value;
        }
        if (!number.test(value)) {
            return value;
        }
        const kept = asNumber(value, affinity);
        const text = String(kept);
        const isSame = text === value || (isNumber && digitsOf(text) === digitsOf(value));
        return isSame ? kept : { why: `The column would store ${text}` };
    };
}

/**
 * Translates messages such as "UNIQUE constraint failed: orders.number". The key may belong to another table that a trigger writes to.
 * SQLite doesn't name foreign keys, so the key is known only if the table has just one.
 */
function refusalOf(
    table: string,
    { row, why }: { row: number; why: string },
    foreignKeys: readonly { table: string; column: string }[],
): RefusedRow {
    const [, what, about = ""] = /^(\w+(?: \w+)?) constraint failed(?:: (.*))?$/.exec(why) ?? [];
    if ((what === "UNIQUE" || what === "NOT NULL") && !about.toLowerCase().startsWith(`${table.toLowerCase()}.`)) {
        return { row, why };
    }
    const columns = about.split(", ").map((name) => name.slice(name.indexOf(".") + 1));
    const column = columns.length === 1 && { column: columns[0]! };
    switch (what) {
        case "UNIQUE":
            return { row, ...column, why: `A row with this ${columns.join(", ")} already exists` };
        case "NOT NULL":
            return { row, ...column, why: "Must not be NULL" };
        case "CHECK":
            return { row, why: `Breaks the check ${about}` };
        case "FOREIGN KEY": {
            const [only, ...others] = foreignKeys;
            return only && others.length === 0
                ? { row, column: only.column, why: `${only.table} has no row with this ${only.column}` }
                : { row, why: "Refers to a row that doesn't exist" };
        }
        default:
            return { row, why };
    }
}

export const openSqliteWriter: OpenRowWriter = (target, columns, signal) =>
    openWriter(target, signal, openSqliteSession, async ({ session, ask, transaction }) => {
        // Without this, SQLite may accept rows that refer to missing ones. It has no effect within a transaction.
        await ask({ text: "pragma foreign_keys = on" });
        await transaction.begin(target.isNew ? columns : undefined);
        const facts = await ask({ text: "select name, type, hidden from pragma_table_xinfo(?)", parameters: [target.table] });
        const known = new Map(
            facts.map(([name, type, hidden]) => [String(name).toLowerCase(), { type: String(type), isComputed: Number(hidden) > 1 }]),
        );
        const references = await ask({ text: 'select "table", "from" from pragma_foreign_key_list(?)', parameters: [target.table] });
        const foreignKeys = references.map(([table, column]) => ({ table: String(table), column: String(column) }));
        const given = columns.flatMap((column, at) => {
            const { type = "", isComputed = false } = known.get(column.name.toLowerCase()) ?? {};
            return isComputed ? [] : { name: column.name, at, valueOf: valueFor(column, affinityOf(type)) };
        });
        const names = given.map(({ name }) => nameInSql("sqlite", name)).join(", ");
        // No row replaces another, whatever conflict clause the table's keys have.
        const insert = `insert or abort into ${transaction.path} (${names})`;

        function valuesOf(texts: Row): Value[] | { column: string; why: string } {
            const made: Value[] = [];
            for (const { name, at, valueOf } of given) {
                const text = texts[at]!;
                const value = text === null ? null : valueOf(text);
                if (typeof value === "object" && value !== null && "why" in value) {
                    return { column: name, why: value.why };
                }
                made.push(value);
            }
            return made;
        }

        const triggers = "select 1 from sqlite_schema where type = 'trigger' and tbl_name = ? collate nocase";
        const hasTriggers = (await ask({ text: triggers, parameters: [target.table] })).length > 0;
        const countRows = async (): Promise<number> =>
            hasTriggers ? Number((await ask({ text: `select count(*) from ${transaction.path}` }))[0]![0]) : 0;
        const before = await countRows();
        let added = 0;

        const refersToItself = foreignKeys.some(({ table }) => table.toLowerCase() === target.table.toLowerCase());
        const writing = gatherRows(columns, async (rows) => {
            const changed: RefusedRow[] = [];
            /** The numbers of the rows that are being tried. */
            const tried: number[] = [];
            function* values(): Generator<Value[]> {
                for (const [row, texts] of rows.entries()) {
                    const made = valuesOf(texts);
                    if (Array.isArray(made)) {
                        tried.push(row);
                        yield made;
                    } else {
                        changed.push({ row, ...made });
                    }
                }
            }
            const refused = session
                .runForRows(insert, values())
                .map((refusal) => refusalOf(target.table, { ...refusal, row: tried[refusal.row]! }, foreignKeys));
            added += tried.length - refused.length;
            // Lets a cancel arrive in between.
            await new Promise(setImmediate);
            return [...changed, ...refused].toSorted((one, other) => one.row - other.row);
        });
        return {
            refersToItself,
            ...writing,
            finish: async () => (hasTriggers && (await countRows()) < before + added ? [deletedByTrigger(target.table)] : []),
        };
    });
