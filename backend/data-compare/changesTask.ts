/*
 * Turns the chosen differences between tables into statements, and shows, returns, saves or runs
 * them. The job first reads triggers, definitions and following rows in a session of its own and
 * collects warnings from them. It then builds `Changes`, which reads the difference files and
 * writes a statement for each step of `changeOrder`. A preview ends there with its notes. Text and
 * file share the `script` generator, which puts the frame's statements around the changes, while a
 * run hands the frame and the changes to `runChanges`.
 */
import type { FileHandle } from "node:fs/promises";
import { replaceFile } from "../../desktop/safeFiles.ts";
import type { EngineId } from "../../language/engines.ts";
import { lettersGuard, oracleScriptStatement, stillExits } from "../binary-value/oracleScript.ts";
import type { Target } from "../connections/savedConnection.ts";
import { explained } from "../files/problems.ts";
import { askSession } from "../metaInfo/askSession.ts";
import type { Table } from "../metaInfo/schemaModel.ts";
import { inUtf8, stoppingAtErrors } from "../ddl/scriptText.ts";
import { inBatches } from "../ddl/scriptTransaction.ts";
import { triggerNumbers } from "../ddl/triggerNumbers.ts";
import { readTables } from "../metaInfo/tableReader.ts";
import { job } from "../processes/job.ts";
import { watchParent } from "../processes/parentWatch.ts";
import { textFold } from "../result-cache/sqliteTypeEncoding.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import {
    takenCount,
    type ComparedColumn,
    type DifferenceKind,
    type ShownScript,
    type TakenRows,
    type WrittenChange,
} from "./compareTypes.ts";
import { actingTriggers } from "./actingTriggers.ts";
import { changeOrder } from "./changeOrder.ts";
import type { OrderedTable } from "./keyRules.ts";
import { followingRows } from "./followingRows.ts";
import { onlyOwnRows } from "./ownRows.ts";
import { openDifferences, type Difference } from "./differences.ts";
import { runChanges, type ChangeNews, type ChangesMade } from "./runChanges.ts";
import { scriptFrame, skipNumbers } from "./scriptFrame.ts";
import { changedTable, possibleChange, scriptLine, writtenChange, writtenUpdate, type ChangedTable } from "./scriptGenerator.ts";
import { keyTextOf, ownForm } from "./valueForm.ts";

/** A table to change, and the rows in which it differs. */
export interface TableChanges {
    table: { schema: string; name: string };
    /**
     * Their positions are also those in `losses` and in the values of each difference, so the
     * order must not change on the way.
     */
    columns: ComparedColumn[];
    /** See `ComparedRows`. */
    losses: number[];
    file: string;
    /** The number of rows of each kind in the file. */
    counts: Record<DifferenceKind, number>;
    /** Whether several rows have the same key. */
    isRepeating: boolean;
    /**
     * Which differences of each kind the statements are written for; the others stay in the file
     * and are passed over.
     */
    taken: TakenRows;
}

export interface ChangesOrder {
    target: Target;
    /** The engine of the source, which wrote the wanted values. */
    source: EngineId;
    tables: TableChanges[];
    /** Shows the first changes, returns the complete script as text, writes it to a file, or makes the changes. */
    does: { show: number } | "text" | { write: string } | "run";
}

/** In UTF-16 units. A longer text would make the editor slow. */
const longestText = 20_000_000;
/** In UTF-16 units. The file is written in parts of this length. */
const partLength = 1_000_000;
/** The script isn't secret, so its file gets the usual permissions, limited by the user's umask. */
const usualMode = 0o666;

/** Texts that the column's collation may treat as equal become the same text. */
const keyTextsOf = ({ columns }: ChangedTable): OrderedTable["keyTexts"] =>
    columns.map(({ type, foldsTexts }) => {
        const keyText = keyTextOf(ownForm(type), true);
        return foldsTexts ? (value) => textFold(keyText(value)) : keyText;
    });

/** Warnings about values that a column can't store unchanged. */
const lossNotes = ({ table, columns, losses }: TableChanges): string[] =>
    columns.flatMap(({ target }, at) => {
        // A count of 1200 is shown as "1,200 values", and a column without losses gives no
        // sentence.
        const count = losses[at]!;
        const values = count === 1 ? "1 value" : `${count.toLocaleString("en")} values`;
        const does = target.kind === "text" ? "can't store all letters of" : "rounds or truncates";
        return count === 0 ? [] : `${table.name}.${target.name} has the type ${target.type}, which ${does} ${values} from the other side.`;
    });

/**
 * The whole name must match, in any letter case, so "MyISAM" does and "InnoDB" doesn't.
 */
const keepsNoTransaction = /^(?:myisam|aria|memory|csv|archive|merge|mrg_myisam)$/i;

/**
 * Used where no definition of the table was found. It has no indexes and no foreign keys, so it
 * contributes none to the order of the changes.
 */
const viewOf = ({ schema, name }: { schema: string; name: string }): Table => ({
    kind: "table",
    schema,
    name,
    signature: "",
    comment: "",
    options: {},
    needs: [],
    columns: [],
    indexes: [],
    foreignKeys: [],
    checks: [],
});

/**
 * Keeps the difference file of each table open and joins two views of it: `ordered`, from which
 * `changeOrder` works out the order, and `written`, with which the statements are written. Both
 * are at the position that the table has in the constructor's list, and `changeOrder` returns this
 * position as `table`.
 */
class Changes {
    public readonly all: ChangedTable[];
    private readonly engine: EngineId;
    private readonly tables: { written: ChangedTable; ordered: OrderedTable; close: () => void }[];

    public constructor(
        engine: EngineId,
        source: EngineId,
        tables: readonly TableChanges[],
        known: readonly { table: Table | undefined; only: string }[],
    ) {
        this.engine = engine;
        this.tables = tables.map(({ table, columns, file, counts, isRepeating, taken }, at) => {
            const differences = openDifferences(file, columns.length);
            // All kinds share one numbering, so each kind is found by reading through the whole
            // file. With 2 changed, 1 missing and 3 extra rows, the range given to `read` is 1 to
            // 7.
            const count = counts.changed + counts.missing + counts.extra;
            // Each call reads the file anew, which `changeOrder` needs because it goes through the
            // changes more than once. The body uses `written`, which is declared further down;
            // this works because a generator's body doesn't start before the first value is
            // requested.
            const ofKind = function* (kind: DifferenceKind): Generator<Difference> {
                const { all } = taken[kind];
                const except = new Set(taken[kind].except);
                // Spares reading the file when nothing of this kind was chosen.
                if (takenCount(taken[kind], counts[kind]) > 0) {
                    for (const difference of differences.read(1, count + 1)) {
                        // With `all`, the numbers in `except` are left out; without it, they are
                        // the only ones taken. For example, `all: false` and `except: [3, 7]`
                        // yield just the differences 3 and 7, if they are of this kind.
                        if (difference.kind === kind && except.has(difference.number) !== all) {
                            yield possibleChange(written, difference);
                        }
                    }
                }
            };
            const written = changedTable(engine, source, table, columns, known[at]!.table, isRepeating, known[at]!.only);
            return {
                written,
                ordered: {
                    table: known[at]!.table ?? viewOf(table),
                    columns: columns.map(({ target }) => target.name),
                    key: columns.flatMap(({ isKey }, column) => (isKey ? column : [])),
                    foldsKey: written.columns.some(({ isKey, foldsTexts }) => isKey && foldsTexts),
                    keyTexts: keyTextsOf(written),
                    ofKind,
                    // While changes wait for each other, `changeOrder` notes them by number and
                    // gets them back here. The difference must pass through `possibleChange` as in
                    // `ofKind`, or the two would disagree about its values.
                    at: (number) => possibleChange(written, [...differences.read(number, number + 1)][0]!),
                },
                close: () => differences.close(),
            };
        });
        this.all = this.tables.map(({ written }) => written);
    }

    /** Statements that keep the numbers of new rows free. */
    public skipped(): string[] {
        const { engine } = this;
        return engine === "sqlite"
            ? []
            : this.tables.flatMap(({ written, ordered }) => skipNumbers(engine, written, ordered.ofKind("missing")));
    }

    public *written(): Generator<WrittenChange> {
        // For MySQL the second argument is true: a row that refers to itself first gets NULL in
        // that column, if the column allows it, and loses its key only then.
        for (const { table, difference, without, completes, loosens } of changeOrder(
            this.tables.map(({ ordered }) => ordered),
            this.engine === "mysql",
        )) {
            const { written } = this.tables[table]!;
            // `completes` sets the wanted values that had to wait, and `loosens` sets NULL. A
            // `completes` of column 3 becomes the pair of 3 and `wanted[3]`. With neither, the
            // list is empty and the whole change is written.
            const columns = [...(completes ?? loosens ?? [])];
            const change =
                columns.length > 0
                    ? writtenUpdate(
                          written,
                          difference.own,
                          columns.map((at) => [at, completes ? difference.wanted[at]! : null]),
                          difference.kind === "missing",
                      )
                    : writtenChange(written, difference, without);
            // A change without a statement is skipped, so there may be fewer statements than
            // changes in the order.
            if (change !== undefined) {
                yield change;
            }
        }
    }

    public close(): void {
        this.tables.forEach(({ close }) => close());
    }
}

/** A PL/SQL block has its own semicolon. */
const inLines = (statements: readonly string[]): string[] =>
    statements.map((text) => (text.startsWith("DECLARE") ? `${text}\n/\n` : `${text};\n`));

export default job(
    async (
        { target, source, tables: chosen, does }: ChangesOrder,
        send: (news: ChangeNews) => Promise<void>,
        signal,
    ): Promise<ShownScript | string | ChangesMade> => {
        watchParent();
        const { engine } = target.connection;
        // Reading the catalog changes the session's settings, so it uses a session of its own.
        const reader = await openEngineSession(target, () => {});
        const ask = askSession(reader);
        // The query runs once, here. The returned function only filters the rows found, so it can
        // be called for each table, and even while sorting.
        const triggersOf = await actingTriggers(engine, ask);
        // Triggers may add rows to the other tables. Their numbers come after those of the rows that are added here.
        const tables = chosen.toSorted((one, other) => triggersOf(one.table).length - triggersOf(other.table).length);
        // `tables` is sorted now, so `definitions`, `known` and `changes.all` follow its order and
        // not that of `chosen`. The code below relies on one position meaning the same table in
        // all of them.
        const definitions = await readTables(
            engine,
            ask,
            tables.map(({ table }) => table),
        );
        // An expression that `triggerNumbers` finds for a column is entered as the column's
        // default. This alters the definitions in place, so it must happen before `Changes` is
        // built from them.
        for (const table of engine === "oracle" ? definitions.filter((found) => found !== undefined) : []) {
            const expressions = await triggerNumbers(ask, table.schema, table.name);
            for (const column of table.columns) {
                const expression = expressions.get(column.name);
                column.value = expression === undefined ? column.value : { from: "default", expression };
            }
        }
        const ownRowsOf = await onlyOwnRows(engine, ask);
        const known = tables.map(({ table }, at) => ({ table: definitions[at], only: ownRowsOf(table) }));
        const followersOf = await followingRows(engine, ask);
        const notes: string[] = [];
        const lasting: string[] = [];
        for (const [at, changes] of tables.entries()) {
            const { table, counts, taken } = changes;
            // Only new and changed rows store values from the other side, so deletions alone can't
            // lose anything.
            if (takenCount(taken.missing, counts.missing) + takenCount(taken.changed, counts.changed) > 0) {
                notes.push(...lossNotes(changes));
            }
            if (takenCount(taken.extra, counts.extra) > 0) {
                notes.push(...followersOf(table));
            }
            if ((["missing", "changed", "extra"] as const).some((kind) => takenCount(taken[kind], counts[kind]) > 0)) {
                notes.push(...triggersOf(table));
            }
            // Without a definition the storage engine is an empty text, which the pattern doesn't
            // match, so the table gets no such warning.
            const { engine: storage = "" } = definitions[at]?.options ?? {};
            if (engine === "mysql" && keepsNoTransaction.test(storage)) {
                lasting.push(table.name);
                notes.push(`${table.name} uses ${storage}, which has no transactions: its changes stay even if a later statement fails.`);
            }
        }
        // The last catalog query is done. What follows works with the definitions and functions
        // obtained above.
        await reader.close();
        const changes = new Changes(engine, source, tables, known);
        for (const [at, { table, taken, counts }] of tables.entries()) {
            // Existing rows matter here, so the note appears only if changed rows were chosen. New
            // rows are handled separately for Oracle below.
            const given = changes.all[at]!.columns.filter(({ isGiven, isKey }) => isGiven && !isKey);
            if (given.length > 0 && takenCount(taken.changed, counts.changed) > 0) {
                notes.push(`The database numbers ${table.name}.${given[0]!.target.name}, so existing rows keep their numbers.`);
            }
        }
        for (const [at, { table, taken, counts }] of engine === "oracle" ? tables.entries() : []) {
            const { path, columns } = changes.all[at]!;
            const numbered = columns.find(({ isGiven }) => isGiven);
            if (numbered && takenCount(taken.missing, counts.missing) > 0) {
                const accept = (numbers: string): string => `ALTER TABLE ${path} MODIFY (${numbered.name} GENERATED ${numbers})`;
                const why = `Oracle always numbers ${table.name}.${numbered.target.name} itself, so it refuses these new rows. Run ${accept("BY DEFAULT AS IDENTITY")} first, and ${accept("ALWAYS AS IDENTITY (START WITH LIMIT VALUE)")} afterwards.`;
                notes.push(why);
                // A preview still shows its changes together with the note. Every other order
                // stops here, before any statement is run or saved.
                if (typeof does !== "object" || !("show" in does)) {
                    throw new Error(why);
                }
            }
        }
        // Repeated keys do no harm if only new rows were chosen, since an insert doesn't search
        // for a row. Changing and deleting do, unless the statement can pick one of several like
        // rows.
        const unclear = tables.find(
            ({ isRepeating, taken, counts }, at) =>
                isRepeating
                && !changes.all[at]!.findsOneOfLikeRows
                && takenCount(taken.changed, counts.changed) + takenCount(taken.extra, counts.extra) > 0,
        );
        if (unclear) {
            const why = `Rows of ${unclear.table.name} have the same key, so a statement could change more of them than it should. Choose a key that tells them apart, or leave this table out.`;
            notes.push(why);
            // When a script is run elsewhere, nothing checks how many rows each statement changes.
            if (does === "text" || (typeof does === "object" && "write" in does)) {
                // A preview only carries the note, and a run goes on, but a script that leaves
                // this program must not be ambiguous.
                throw new Error(why);
            }
        }
        if (typeof does === "object" && "show" in does) {
            // `push` returns the new length, so a `show` of 3 stops after the third statement.
            // Leaving the loop also ends `changeOrder`, whose `finally` block closes its temporary
            // database.
            const shown: WrittenChange[] = [];
            for (const change of changes.written()) {
                if (shown.push(change) >= does.show) {
                    break;
                }
            }
            return { changes: shown, notes };
        }
        const frame = scriptFrame(engine, changes.all, changes.skipped());

        // Yields the script piece by piece, so that a large one needn't fit into memory when it is
        // saved.
        function* script(): Generator<string> {
            // Otherwise Oracle's console would ask for a value at each "&", and continue to the commit after a refused change.
            yield engine === "oracle" ? "SET DEFINE OFF\nWHENEVER SQLERROR CONTINUE\n" : (inUtf8[engine] ?? stoppingAtErrors[engine] ?? "");
            yield* inLines(frame.first);
            // Until here Oracle's console passes over failures, so a refused statement in
            // `frame.first` doesn't end the script. From now on a failure rolls back and exits.
            yield engine === "oracle" ? "WHENEVER SQLERROR EXIT FAILURE ROLLBACK\n" : "";
            yield* inLines(frame.before);
            const guard = lettersGuard();
            for (const change of changes.written()) {
                yield engine === "oracle" ? guard(change.sql) + oracleScriptStatement(change.sql) : `${scriptLine(change)};\n`;
            }
            yield* inLines([...frame.after, ...frame.last]);
            yield engine === "oracle" ? stillExits : "";
        }

        if (does === "run") {
            // The changes are passed as a generator, so they can be written while they run instead
            // of being collected first.
            return runChanges(target, frame, lasting, changes.written(), send, signal);
        }
        if (does === "text") {
            let text = "";
            for (const line of inBatches(engine, script())) {
                text += line;
                // Checked after each piece, so an oversized script is given up early and not built
                // to its end. The limit divided by 1e6 makes the message say "20 million".
                if (text.length > longestText) {
                    throw new Error(`The script has more than ${longestText / 1e6} million characters. Save it as a file.`);
                }
            }
            return text;
        }
        const write = async (handle: FileHandle): Promise<void> => {
            let part = "";
            for (const line of inBatches(engine, script())) {
                part += line;
                if (part.length > partLength) {
                    // Cancelling is noticed once for each part, before it is appended, and not at
                    // each line.
                    signal.throwIfAborted();
                    await handle.appendFile(part);
                    part = "";
                }
            }
            // The rest, which never reached the length of a part. For a short script this is the
            // whole text.
            await handle.appendFile(part);
        };
        await explained(does.write, () => replaceFile(does.write, write, usualMode));
        return 0;
    },
);
