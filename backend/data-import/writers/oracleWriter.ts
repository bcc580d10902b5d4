/*
 * Writes imported rows into an Oracle table through a single INSERT whose placeholders take the
 * rows' texts. openWriter opens the session and calls the function from makeOracleWriter, which
 * begins the transaction, reads the table's computed columns and foreign keys, and builds the
 * statement. Each batch is checked locally first; the rows that pass are sent, and the server's
 * failures are translated and merged with the local refusals. Before the commit, finish moves
 * sequences past the imported numbers.
 */
import { nameInSql } from "../../../language/sqlNames.ts";
import { oracleCodes } from "../../../language/sqlTexts.ts";
import { hasLetters } from "../../codePages.ts";
import { fromCanonical } from "../../cross-engine/engines/oracle/index.ts";
import { continueNumbers, sequenceOf } from "../../ddl/continueNumbers.ts";
import { triggerNumbers } from "../../ddl/triggerNumbers.ts";
import { withFraction } from "../../query-engine-adapters/oracleParameters.ts";
import type { OracleValue } from "../../query-engine-adapters/oraclePort.ts";
import { openOracleSession, type OracleSession } from "../../query-engine-adapters/oracleSession.ts";
import { openSession } from "../../sessions/openEngineSession.ts";
import type { ImportColumn, ImportTarget } from "../importTypes.ts";
import { isRowsFault, refusalOf } from "./oracleRefusals.ts";
import { openWriter, type WriterParts, type WriterSession } from "./openWriter.ts";
import { gatherRows, type OpenRowWriter, type RefusedRow } from "./rowWriter.ts";

/** Without a schema, the table is in the session's own. */
const computedColumns = `
    SELECT c.column_name FROM all_tab_cols c
    WHERE c.owner = COALESCE(:1, SYS_CONTEXT('USERENV', 'CURRENT_SCHEMA')) AND c.table_name = :2 AND c.virtual_column = 'YES'`;

/**
 * Default expressions, in which finish looks for sequences. Virtual columns are excluded because
 * the dictionary keeps their formula in the same place.
 */
const defaults = `
    SELECT c.column_name, c.data_default FROM all_tab_cols c
    WHERE c.owner = COALESCE(:1, SYS_CONTEXT('USERENV', 'CURRENT_SCHEMA')) AND c.table_name = :2 AND c.virtual_column = 'NO' AND c.default_length > 0`;

/**
 * Joins each foreign key to the key it refers to and keeps those within the same table. Only
 * whether a row comes back matters.
 */
const ownKeys = `
    SELECT 1 FROM all_constraints c JOIN all_constraints t ON t.owner = c.r_owner AND t.constraint_name = c.r_constraint_name
    WHERE c.owner = COALESCE(:1, SYS_CONTEXT('USERENV', 'CURRENT_SCHEMA')) AND c.table_name = :2 AND t.owner = c.owner AND t.table_name = c.table_name`;

/**
 * One row per constraint, with its columns in key order, so a key on A and B reads "A, B" in a
 * refusal.
 */
const keyColumns = `
    SELECT c.constraint_name, LISTAGG(c.column_name, ', ') WITHIN GROUP (ORDER BY c.position) FROM all_cons_columns c
    WHERE c.owner = COALESCE(:1, SYS_CONTEXT('USERENV', 'CURRENT_SCHEMA')) AND c.table_name = :2 GROUP BY c.constraint_name`;

/**
 * The two halves must agree: `value` has to produce text in exactly the format that `expression`
 * tells the server to read.
 */
interface Binding {
    /** How the server converts the text into the column's value, whatever the session's settings. */
    expression: (place: string) => string;
    /**
     * Not called for null, which the writer sends as it is.
     */
    value: (text: string) => OracleValue;
}

const asItIs = (text: string): OracleValue => text;

/** In bytes, unless the server allows longer columns. It refuses a longer parameter with an error that doesn't name the row. */
const longestText = 4000;

/** With codes for all characters, a longer text might not fit into a parameter. */
const mostCodes = 800;

/** Whether the column's texts are sent as codes. The database's own character set may not have all characters of an NVARCHAR2. */
const isNational = (type: ImportColumn["type"]): boolean =>
    type.kind === "text" && type.unit === "utf16" && type.length !== undefined && type.length <= mostCodes;

const hasZone = ({ type }: ImportColumn): boolean => type.kind === "timestamp" && type.hasZone === true;

/** `sessionZone` is the zone of times that are written without one. */
function bindingOf({ type }: ImportColumn, sessionZone: string): Binding {
    switch (type.kind) {
        case "boolean":
            return { expression: (place) => place, value: (text) => (text === "true" ? "1" : "0") };
        case "binary":
            return { expression: (place) => place, value: (text) => Buffer.from(text, "hex") };
        case "date":
            return { expression: (place) => `TO_DATE(${place}, 'YYYY-MM-DD')`, value: asItIs };
        case "timestamp":
            // Without fraction and zone, a format down to the second is enough, so the text goes
            // through unchanged.
            if (type.digits === 0 && !type.hasZone) {
                return { expression: (place) => `TO_DATE(${place}, 'YYYY-MM-DD HH24:MI:SS')`, value: asItIs };
            }
            return type.hasZone
                ? {
                      expression: (place) => `TO_TIMESTAMP_TZ(${place}, 'YYYY-MM-DD HH24:MI:SS.FF TZR')`,
                      value(text) {
                          // "2024-05-01 10:00:00 +02:00" splits into the time and "+02:00". A text
                          // without an offset doesn't match, so the empty array lets both defaults
                          // apply: the whole text and the session's zone.
                          const [, plain = text, zone = sessionZone] = /^(.*?) ?([-+]\d\d:\d\d)$/.exec(text) ?? [];
                          return `${withFraction(plain)} ${zone}`;
                      },
                  }
                : { expression: (place) => `TO_TIMESTAMP(${place}, 'YYYY-MM-DD HH24:MI:SS.FF')`, value: withFraction };
        case "text":
            return isNational(type)
                ? { expression: (place) => `UNISTR(${place})`, value: oracleCodes }
                : { expression: (place) => place, value: asItIs };
        default:
            return { expression: (place) => place, value: asItIs };
    }
}

/**
 * The outer call fixes the table and columns; openWriter calls the inner function once the session
 * is open, and undoes everything if it throws.
 */
export const makeOracleWriter =
    (target: ImportTarget, columns: readonly ImportColumn[]) =>
    async ({ session, hear, ask, transaction }: WriterSession<OracleSession>): Promise<WriterParts> => {
        const { path } = transaction;
        // Numbers are sent as text and converted implicitly by the server, so a session that
        // expects a decimal comma would misread or refuse them.
        await ask({ text: "ALTER SESSION SET NLS_NUMERIC_CHARACTERS = '.,'" });
        // Comes before the dictionary queries, which find nothing for a table that doesn't exist
        // yet.
        await transaction.begin(target.isNew ? columns : undefined);
        const computed = new Set((await ask({ text: computedColumns, parameters: [target.schema, target.table] })).map(([name]) => name));
        // Asked only if a column has a zone. Otherwise `zone` stays undefined, and no binding uses
        // it.
        const [[zone] = []] = columns.some(hasZone) ? await ask({ text: "SELECT SESSIONTIMEZONE FROM dual" }) : [];
        // Oracle accepts no values for virtual columns. `at` stays the index in `columns` and in
        // each row, unlike the placeholder's number: if the second of three columns is virtual,
        // the third has `at` 2 but is bound as :2.
        const given = columns.flatMap((column, at) =>
            computed.has(column.name) ? [] : { name: column.name, at, ...bindingOf(column, String(zone)) },
        );
        const names = given.map(({ name }) => nameInSql("oracle", name)).join(", ");
        const insert = `INSERT INTO ${path} (${names}) VALUES (${given.map(({ expression }, at) => expression(`:${at + 1}`)).join(", ")})`;

        const refersToItself = (await ask({ text: ownKeys, parameters: [target.schema, target.table] })).length > 0;
        let keys: Map<string, string> | undefined;
        // Catches what the server would report without naming the row, or wouldn't report at all.
        const whyNot = (text: string, { type }: ImportColumn): string | undefined => {
            // A new table has a CLOB for long texts.
            const isLimited = type.kind === "text" && type.length !== undefined && !(target.isNew && fromCanonical(type) === "CLOB");
            // For a column of length 100 the limit is still 4000, so a text of 300 bytes is left
            // to the server, whose error names the row.
            const most = isLimited ? Math.max(longestText, type.length!) : Infinity;
            // A UTF-16 unit takes at most three bytes in UTF-8, so the cheap product spares most
            // texts the exact count: 1000 units can't exceed 4000 bytes.
            if (text.length * 3 > most && Buffer.byteLength(text) > most) {
                return "Too long for the column";
            }
            // The server would store question marks.
            return session.codePage === undefined || isNational(type) || hasLetters(session.codePage, text)
                ? undefined
                : "The database's character set doesn't have all its letters";
        };
        const writing = gatherRows(columns, async (all) => {
            // A row is refused once, for its first unfit column. Null is checked as an empty text.
            const unfit = all.flatMap((row, number): RefusedRow[] => {
                const column = columns.find((other, at) => whyNot(row[at] ?? "", other) !== undefined);
                return column ? [{ row: number, column: column.name, why: whyNot(row[columns.indexOf(column)]!, column)! }] : [];
            });
            const left = new Set(unfit.map(({ row }) => row));
            // Keeps each row's number in the batch, since positions shift once unfit rows are left
            // out.
            const sent = [...all.entries()].filter(([number]) => !left.has(number));
            if (sent.length === 0) {
                return unfit;
            }
            const failures = await hear(() =>
                session.insertRows(
                    insert,
                    sent.map(([, row]) =>
                        given.map(({ at, value }) => {
                            const text = row[at]!;
                            return text === null ? null : value(text);
                        }),
                    ),
                ),
            );
            // A failure that no row caused, even beside ordinary refusals, ends the write with an
            // error instead of being reported as a refused row.
            const other = failures.find(({ failure }) => !isRowsFault(failure));
            if (other) {
                throw other.failure;
            }
            // Looked up at the first refusal and then kept, so an import without refusals never
            // asks.
            if (failures.length > 0 && !keys) {
                const rows = await ask({ text: keyColumns, parameters: [target.schema, target.table] });
                keys = new Map(rows.map(([name, columns]) => [String(name), String(columns)]));
            }
            // The server counts within `sent`. If row 1 of rows 0 to 2 was unfit, a failure at
            // position 1 belongs to row 2.
            const refused = failures.map(({ row, failure }) => ({ ...refusalOf(failure, keys!), row: sent[row]![0] }));
            return [...unfit, ...refused].toSorted((one, other) => one.row - other.row);
        });
        /** Otherwise the next row that takes its number from a sequence would collide with an imported one. */
        async function finish(): Promise<string[]> {
            const notes: string[] = [];
            const rows = await ask({ text: defaults, parameters: [target.schema, target.table] });
            // Later entries replace earlier ones, so where a column has both a default and a
            // number from a trigger, the trigger's expression counts.
            const expressions = new Map([
                ...rows.map(([name, expression]) => [String(name), String(expression)] as const),
                ...(await triggerNumbers(ask, target.schema, target.table)),
            ]);
            for (const { name, at } of given) {
                const value = { from: "default", expression: expressions.get(name) ?? "" } as const;
                // Text columns are skipped even if their default uses a sequence.
                const sequence =
                    columns[at]!.type.kind === "text" ? undefined : sequenceOf("oracle", path, { name, type: "NUMBER", value });
                for (const text of sequence ? continueNumbers("oracle", sequence, path, nameInSql("oracle", name)) : []) {
                    // A failure becomes a note, so the rows can still be committed. After a
                    // cancel, openWriter checks the signal itself before committing.
                    await ask({ text }).catch((error: Error) =>
                        notes.push(`${name} doesn't continue from the imported rows: ${error.message}.`),
                    );
                }
            }
            return notes;
        }
        return { refersToItself, finish, ...writing };
    };

/**
 * openWriter uses the same opener again when it needs a second session, to ask whether the server
 * is at work or to undo the import.
 */
export const openOracleWriter: OpenRowWriter = (target, columns, signal) =>
    openWriter(target, signal, (...given) => openSession(openOracleSession, ...given), makeOracleWriter(target, columns));
