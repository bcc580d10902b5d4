import { nameInSql } from "../../../language/sqlNames.ts";
import { quotedText } from "../../../language/sqlTexts.ts";
import { counted } from "../../counted.ts";
import { continueNumbers } from "../../ddl/continueNumbers.ts";
import { optionsOf } from "../../metaInfo/schemaModel.ts";
import { hasTransactions } from "../../mysqlTransactions.ts";
import { StatementError } from "../../sessions/backendSession.ts";
import { openEngineSession } from "../../sessions/openEngineSession.ts";
import type { ImportColumn } from "../importTypes.ts";
import { isRowsFault, keyTaken, refusalOf } from "./mysqlRefusals.ts";
import { openWriter } from "./openWriter.ts";
import {
    gatherRows,
    writeAroundRefusals,
    type ForeignKey,
    type OpenRowWriter,
    type Refusal,
    type RefusedRow,
    type Row,
} from "./rowWriter.ts";

/**
 * With these modes, the server never cuts or changes a value, 0 is a number like any other, and a backslash in a text is an escape, as
 * `quoted` expects. LOAD DATA LOCAL would be faster, but it turns all these errors into warnings.
 */
const strictly = "set session sql_mode = 'STRICT_ALL_TABLES,NO_AUTO_VALUE_ON_ZERO,NO_ENGINE_SUBSTITUTION'";

/** Computed columns, and MySQL's columns that accept shapes of only one SRID. */
const specialColumns = `
    select column_name, generation_expression <> '' /*!80011 , srs_id */ from information_schema.columns
    where table_schema = database() and table_name = ? and (generation_expression <> '' /*!80011 or srs_id is not null */)`;

/** Texts such as ORD-17 don't say how far a sequence is. */
const sequences = `
    select column_name, substr(column_default, 9, char_length(column_default) - 9) from information_schema.columns
    where table_schema = database() and table_name = ? and column_default like 'nextval(%' and numeric_precision is not null`;

const ownKeys = `
    select 1 from information_schema.key_column_usage
    where table_schema = database() and table_name = ? and referenced_table_schema = database() and referenced_table_name = table_name limit 1`;

/** MariaDB doesn't say which table's PRIMARY it means, so the name is ignored if a trigger may write to another table. */
const uniqueKeys = `
    select index_name, column_name from information_schema.statistics s
    where table_schema = database() and table_name = ? and non_unique = 0 and not (index_name = 'PRIMARY' and exists (
        select 1 from information_schema.triggers t
        where t.event_object_schema = s.table_schema and t.event_object_table = s.table_name and t.event_manipulation = 'INSERT'))
    order by index_name, seq_in_index`;

const triggerTimes = `
    select distinct action_timing from information_schema.triggers where event_object_schema = database() and event_object_table = ?
        and event_manipulation = 'INSERT'`;

/** Types whose values the server compares exactly as its unique keys do. */
const exactKinds = new Set<ImportColumn["type"]["kind"]>(["integer", "text", "uuid", "date"]);

/** The error codes for a login that may not read the table, and for a query that is too long for the server's parser or its stack. */
const notAnswered = new Set([1064, 1142, 1143, 1436]);

/** With more parts, the server may refuse a query as too long. */
const questionsAtOnce = 1000;

/** The largest part of a statement besides its rows, in bytes. */
const roomForNames = 100_000;

const quoted = (text: string): string => quotedText("mysql", text);

/**
 * Converts GeoJSON, or well-known text with or without an SRID. Some servers store NULL for invalid shapes, but they all refuse the plain
 * text. Since version 8, MySQL would expect the latitude first.
 */
function shape(value: string, srid = ""): string {
    const [, system = srid, text = value] = /^SRID=(\d+);([^]*)$/i.exec(value) ?? [];
    const read = text.startsWith("{")
        ? `st_geomfromgeojson(${quoted(text)} /*!80011 , 1, ${system || 0} */)`
        : `st_geomfromtext(${quoted(text)}${system ? `, ${system} /*!80011 , 'axis-order=long-lat' */` : ""})`;
    return `ifnull(${read}, ${quoted(value)})`;
}

/** InnoDB refuses wider tables whose longest possible rows wouldn't fit into a page, whatever their rows contain. */
const mostStrictColumns = 150;

/** Converts a vector, written as its bytes or as a list of numbers. MariaDB reads the first function's name, and MySQL the second one. */
const vector = (value: string): string =>
    /^(?:[\da-f]{2})*$/i.test(value) ? `X'${value}'` : `/*M! vec_fromtext */ /*!90000 string_to_vector */ (${quoted(value)})`;

/** Whether the column stores moments, so that the offset of a value counts. */
const hasOffset = ({ type }: Pick<ImportColumn, "type">): boolean =>
    type.kind === "timestamp" && type.hasZone === true && type.endsIn2038 === true;

/**
 * Begins a statement in which the session's time zone has the same offset all year. MariaDB accepts no offset in a value, and when the clocks
 * are set back, two hours look the same without one. It doesn't know offsets of more than 13 hours.
 */
function atOffset(offset: string): string {
    const [, sign, clock = ""] = /^(-?)(\d\d:\d\d)/.exec(offset) ?? [];
    return clock > "13:00" ? "" : `/*M! set statement time_zone = '${sign || "+"}${clock}' for */ `;
}

/**
 * How a column's values are written in a statement. Numbers with a fraction are written as texts, so that they keep all their digits in any
 * column.
 */
function literalOf({ type }: ImportColumn, srid?: string): (value: string) => string {
    switch (type.kind) {
        case "boolean":
            return (value) => (value === "true" ? "1" : value === "false" ? "0" : quoted(value));
        case "integer":
            // A bit column would read a text as bytes.
            return (value) => (/^-?\d+$/.test(value) ? value : quoted(value));
        case "spatial":
            return (value) => shape(value, srid);
        case "binary":
            return (value) => (/^[\da-f]*$/i.test(value) ? `X'${value}'` : quoted(value));
        case "timestamp":
            return hasOffset({ type })
                ? (value) => {
                      const [, day, clock, fraction = "", offset] = /^(\S+) (\d\d:\d\d:\d\d)(\.\d+)? ?([-+]\d\d:\d\d)$/.exec(value) ?? [];
                      const moment = new Date(`${day}T${clock}${offset}`);
                      if (offset === undefined || Number.isNaN(moment.getTime())) {
                          return quoted(value);
                      }
                      // Many servers convert a time to NULL if they don't support its offset, such as +14:00.
                      const utc = moment.toISOString().slice(0, 19).replace("T", " ") + fraction;
                      // When the clocks are set back, two hours look the same without an offset. Only newer versions of MySQL accept one, and
                      // they ignore it if they have to round the value.
                      const exact = fraction.length <= 1 + (type.digits ?? 0) ? `/*!80019 ${quoted(`${utc}+00:00`)}, */ ` : "";
                      return `coalesce(${exact}convert_tz(${quoted(utc)}, '+00:00', @@session.time_zone))`;
                  }
                : quoted;
        case "other":
            return type.type.startsWith("vector") ? vector : quoted;
        default:
            return quoted;
    }
}

export const openMysqlWriter: OpenRowWriter = (target, columns, signal) =>
    openWriter(target, signal, openEngineSession, async ({ ask, transaction }) => {
        await ask({ text: strictly });
        const [[packet, characterSet, offset] = []] = await ask({
            text: "select @@max_allowed_packet, @@character_set_database, timediff(now(), utc_timestamp())",
        });
        const mostBytes = Number(packet) - roomForNames;
        // With another character set as the database's default, characters would be lost.
        const options = optionsOf({ "default charset": characterSet !== "utf8mb4" && "utf8mb4" });
        const [[, needsKey] = []] = await ask({ text: "show variables like 'sql_require_primary_key'" });
        if (target.isNew && columns.length > mostStrictColumns) {
            await ask({ text: "set session innodb_strict_mode = off" }).catch((error: unknown) => {
                // Some logins may not change this.
                if (!(error instanceof StatementError)) {
                    throw error;
                }
            });
        }
        await transaction.begin(target.isNew ? columns : undefined, options, needsKey === "ON");
        const isTransactional = await hasTransactions(ask, target.table);
        if (!isTransactional) {
            // Servers with GTIDs only accept changes to such tables outside of transactions.
            await ask({ text: "commit" });
        }
        transaction.lastingRows = isTransactional ? undefined : 0;
        const refersToItself = (await ask({ text: ownKeys, parameters: [target.table] })).length > 0;
        const special = (await ask({ text: specialColumns, parameters: [target.table] })) as [string, string, (string | null)?][];
        const computed = new Set(special.flatMap(([name, isComputed]) => (isComputed === "1" ? [name] : [])));
        const srids = new Map(special.map(([name, , srid]) => [name, srid ?? undefined]));
        const columnsOfKey = new Map<string, string[]>();
        for (const [key, column] of (await ask({ text: uniqueKeys, parameters: [target.table] })) as [string, string][]) {
            columnsOfKey.set(key, [...(columnsOfKey.get(key) ?? []), column]);
        }
        const given = columns.flatMap((column, at) =>
            computed.has(column.name) ? [] : { name: column.name, at, literal: literalOf(column, srids.get(column.name)) },
        );
        const names = new Set(given.map(({ name }) => name));
        const insert = `insert into ${transaction.path} (${given.map(({ name }) => nameInSql("mysql", name)).join(", ")}) values `;

        const triggers = new Set((await ask({ text: triggerTimes, parameters: [target.table] })).map(([time]) => time));
        const zoned = given.filter(({ at }) => hasOffset(columns[at]!));
        const hasOffsets = (row: Row): boolean => zoned.every(({ at }) => row[at] === null || /[-+]\d\d:\d\d$/.test(row[at]!));

        /** For a key that is taken, the server tells the value but not the row. Returns -1 if the row can't be found. */
        function rowWith(rows: readonly Row[], { takenKey = [] }: Refusal, { message }: StatementError): number {
            const [, value] = /^Duplicate entry '([^]*)' for key/.exec(message) ?? [];
            const column = takenKey.length === 1 ? given.find(({ name }) => name === takenKey[0]) : undefined;
            return column ? rows.findIndex((row) => row[column.at] === value) : -1;
        }

        async function write(rows: readonly Row[]): Promise<Refusal | undefined> {
            let text = zoned.length > 0 && triggers.size === 0 && rows.every(hasOffsets) ? atOffset(String(offset)) + insert : insert;
            for (const [number, row] of rows.entries()) {
                text += number === 0 ? "(" : ",(";
                let separator = "";
                for (const { at, literal } of given) {
                    const value = row[at]!;
                    text += separator + (value === null ? "null" : literal(value));
                    separator = ",";
                }
                text += ")";
            }
            if (text.length * 3 > mostBytes && Buffer.byteLength(text) > mostBytes) {
                return {
                    why: `Has more than the ${Number(packet).toLocaleString("en")} bytes that the server takes at once (max_allowed_packet)`,
                };
            }
            try {
                await ask({ text });
                return undefined;
            } catch (error) {
                if (error instanceof StatementError && isRowsFault(error)) {
                    const refusal = refusalOf(error, { columns: names, columnsOfKey });
                    const row = rowWith(rows, refusal, error);
                    return row < 0 ? refusal : { ...refusal, row, isGuess: true };
                }
                throw error;
            }
        }

        /** Such a table keeps a row even if a trigger fails after it was added. The server reports only the error. */
        const mayKeepRefused = !isTransactional && triggers.has("AFTER");
        const countRows = async (): Promise<number> =>
            mayKeepRefused ? Number((await ask({ text: `select count(*) from ${transaction.path}` }))[0]![0]) : 0;
        let there = await countRows();
        let kept = 0;
        let whyKept = "";

        async function isKept({ why }: Refusal): Promise<boolean> {
            const before = there;
            there = await countRows();
            if (there > before) {
                kept++;
                whyKept ||= why;
            }
            return there > before;
        }

        /** Some tables keep the rows before the refused one. */
        async function writeSingly(rows: readonly Row[]): Promise<RefusedRow[]> {
            const refused: RefusedRow[] = [];
            for (const [row, values] of rows.entries()) {
                const refusal = await write([values]);
                there += refusal ? 0 : 1;
                if (refusal && !(await isKept(refusal))) {
                    refused.push({ ...refusal, row });
                } else {
                    transaction.lastingRows!++;
                }
            }
            return refused;
        }

        /** Returns the numbers of the rows whose values exist in the columns of a table; undefined if that can't be found out. */
        async function rowsIn(rows: readonly Row[], { table, columns: pairs }: ForeignKey): Promise<Set<number> | undefined> {
            const parts = pairs.flatMap(([own, other]) => {
                const part = given.find(({ name, at }) => name === own && exactKinds.has(columns[at]!.type.kind));
                return part ? { ...part, name: nameInSql("mysql", other) } : [];
            });
            if (parts.length < pairs.length || triggers.has("BEFORE")) {
                return undefined;
            }
            const questions = rows.map((row, number) => {
                const same = parts.map(({ name, at, literal }) => `${name} = ${row[at] === null ? "null" : literal(row[at]!)}`);
                return `(select ${number} from ${table} where ${same.join(" and ")} limit 1 lock in share mode)`;
            });
            const found = new Set<number>();
            for (let from = 0; from < questions.length; from += questionsAtOnce) {
                const text = questions.slice(from, from + questionsAtOnce).join(" union all ");
                if (Buffer.byteLength(text) > mostBytes) {
                    return undefined;
                }
                const answers: unknown[][] | undefined = await ask({ text }).catch((error: unknown) => {
                    if (error instanceof StatementError && notAnswered.has(Number(error.code))) {
                        return undefined;
                    }
                    throw error;
                });
                if (!answers) {
                    return undefined;
                }
                answers.forEach(([number]) => found.add(Number(number)));
            }
            return found;
        }

        /** Returns the numbers of the rows that the server refuses for the same reason, as far as a single query can tell. */
        async function refusedAlike(rows: readonly Row[], { takenKey, missing }: Refusal): Promise<Set<number>> {
            if (takenKey) {
                const columns = takenKey.map((name) => [name, name] as const);
                return (await rowsIn(rows, { table: transaction.path, columns })) ?? new Set();
            }
            // In a table that refers to itself, the other row may be among these.
            const found = missing && !refersToItself ? await rowsIn(rows, missing) : undefined;
            if (!found) {
                return new Set();
            }
            const places = missing!.columns.map(([own]) => given.find(({ name }) => name === own)!.at);
            return new Set([...rows.keys()].filter((row) => !found.has(row) && places.every((at) => rows[row]![at] !== null)));
        }

        /** The unique keys whose values are known before the server has the row. */
        const knownKeys = [...columnsOfKey.values()].flatMap((key) => {
            const places = key.map((name) => given.find((column) => column.name === name)?.at ?? -1);
            return places.includes(-1) || triggers.has("BEFORE") ? [] : { places, refusal: keyTaken(key) };
        });

        /**
         * Writes a batch with the same result as if each row were inserted alone, so the first of several rows with the same key stays. Rows
         * that are refused for the same reason are left out all at once. Otherwise each of them would cost a round trip.
         */
        async function writeInOrder(rows: readonly Row[]): Promise<RefusedRow[]> {
            const left = new Map<number, Refusal>();
            /** The values of each key in the rows that have been written. */
            const written = knownKeys.map(() => new Set<string>());

            async function writePart(from: number, to: number): Promise<Refusal | undefined> {
                const numbers: number[] = [];
                const repeated: [number, Refusal][] = [];
                const added = knownKeys.map(() => new Set<string>());
                for (let row = from; row < to; row++) {
                    if (!left.has(row)) {
                        const keys = knownKeys.map(({ places }) => {
                            const values = places.map((at) => rows[row]![at]!);
                            return values.includes(null!) ? undefined : JSON.stringify(values);
                        });
                        const taken = keys.findIndex((key, at) => key !== undefined && (written[at]!.has(key) || added[at]!.has(key)));
                        if (taken >= 0) {
                            repeated.push([row, knownKeys[taken]!.refusal]);
                        } else {
                            numbers.push(row);
                            keys.forEach((key, at) => key !== undefined && added[at]!.add(key));
                        }
                    }
                }
                const refusal = numbers.length > 0 ? await write(numbers.map((row) => rows[row]!)) : undefined;
                if (refusal) {
                    return { ...refusal, row: numbers[refusal.row ?? -1] };
                }
                repeated.forEach(([row, why]) => left.set(row, why));
                added.forEach((keys, at) => keys.forEach((key) => written[at]!.add(key)));
                return undefined;
            }

            let others: RefusedRow[] = [];
            for (let refusal = await writePart(0, rows.length); refusal; refusal = await writePart(0, rows.length)) {
                const alike = [...(await refusedAlike(rows, refusal))].filter((row) => !left.has(row));
                if (alike.length === 0) {
                    others = await writeAroundRefusals(rows.length, writePart);
                    break;
                }
                for (const row of alike) {
                    left.set(row, refusal);
                }
            }
            const known = [...left].map(([row, { column, why }]) => ({ row, ...(column !== undefined && { column }), why }));
            return [...known, ...others].toSorted((one, other) => one.row - other.row);
        }

        /** Otherwise the next row that takes its number from a sequence would collide with an imported one. */
        async function countOn(): Promise<string[]> {
            const notes: string[] = [];
            const numbered = (await ask({ text: sequences, parameters: [target.table] })) as [string, string][];
            for (const [name, sequence] of numbered.filter(([column]) => names.has(column))) {
                try {
                    for (const text of continueNumbers("mysql", sequence, transaction.path, nameInSql("mysql", name))) {
                        await ask({ text });
                    }
                } catch (error) {
                    notes.push(`${name} doesn't continue from the imported rows: ${(error as Error).message}.`);
                }
            }
            return notes;
        }

        return {
            refersToItself,
            async finish() {
                const notes = await countOn();
                if (transaction.ownKey !== undefined) {
                    notes.push(
                        `This server only accepts tables with a primary key, so the new table has the hidden column ${transaction.ownKey}.`,
                    );
                }
                const stay = kept === 1 ? "it stays" : "they stay";
                const why = whyKept.replace(/\.?$/, ".");
                return kept > 0
                    ? [...notes, `A trigger failed after ${counted(kept)} had been added to ${target.table}, where ${stay}: ${why}`]
                    : notes;
            },
            ...gatherRows(columns, isTransactional ? writeInOrder : writeSingly),
        };
    });
