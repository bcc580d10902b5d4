import { existsSync, statSync } from "node:fs";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { DatabaseSync, type DatabaseSyncInstance, type StatementSyncInstance } from "@photostructure/sqlite";
import { isSqliteGeometry } from "../exportTransforms/index.ts";
import { watchParent } from "../processes/parentWatch.ts";
import type { Cell, EngineSession, Message, OpenSession, ResultColumn, Sink, ValueKind } from "../sessions/engineSession.ts";
import { changesData } from "./firstWord.ts";
import { iterateRows, rowInserter, wholeText } from "./sqliteDriver.ts";

/** How long a statement waits for another program's lock (ms). It can't be cancelled during that time. */
const lockPatience = 1000;
/** How long to search for the position of an unknown name (ms). */
const searchLimit = 50;
/** How long rows are read without a break (ms). A cancel can only take effect in a break. */
const turn = 10;

type Value = string | number | bigint | Uint8Array | null;

export interface SqliteSession extends EngineSession {
    /** Adds the values of each row to an INSERT without VALUES, and runs it. Returns the reasons for the rows that were refused. */
    runForRows(insert: string, rows: Iterable<Value[]>): { row: number; why: string }[];
    /** Allows writes to the tables in which virtual tables store their rows. */
    allowShadowTables(): void;
}

interface SqliteError extends Error {
    errcode?: number;
}

/** Whether a text consists only of comments and semicolons. */
const isBlank = (text: string): boolean => /^(?:\s|;|--[^\n]*(?:\n|$)|\/\*[^*]*(?:\*(?!\/)[^*]*)*(?:\*\/|$))*$/.test(text);

/** SQLite's codes for authorizers: the action of attaching a file. */
const attachesFile = 24;
/** The actions of a plain query: reading columns, selecting, calling functions and recursion. */
const queryActions = new Set([20, 21, 31, 33]);
/** A pragma with a value is a setting, which may lock the file for everyone, unless the value is only the subject of a question. */
const usesPragma = 19;
const isQuestion = (pragma: string | null, value: string | null): boolean =>
    value === null
        ? !/^(?:wal_checkpoint|optimize|incremental_vacuum)$/i.test(pragma ?? "")
        : /_(?:x?info|list|check)$/i.test(pragma ?? "");
/** An R-tree prepares changes to its own tables as soon as it is opened, even for a query. The file is read-only anyway. */
const opensTree = (action: number, table: string | null): boolean =>
    (action === 9 || action === 18) && /_(?:node|rowid|parent)$/.test(table ?? "");
const [allowed, refused] = [0, 1];

/** Extended codes contain the basic code in their last byte. */
const codes = { busy: 5, tooBig: 18, constraint: 19, mismatch: 20, notADatabase: 26 };
const isCode = (error: unknown, code: number): boolean => ((error as SqliteError).errcode ?? 0) % 256 === code;

/**
 * Collects the session's statements. The driver only closes the database file when they are gone, and only then is the write-ahead log
 * merged into it. Until that happens, a copy of the file would miss the latest changes.
 */
async function collectStatements(): Promise<void> {
    setFlagsFromString("--expose-gc");
    (runInNewContext("gc") as () => void)();
    await new Promise(setImmediate);
}

/** Writes REAL values with a decimal point, so that they can be distinguished from integers. */
function textOfNumber(value: number): string {
    const text = String(value);
    return /^-?\d+$/.test(text) ? `${text}.0` : text;
}

function cellOf(value: Value): Cell {
    if (value === null || typeof value === "string") {
        return value;
    }
    return value instanceof Uint8Array ? wholeText(value) : typeof value === "number" ? textOfNumber(value) : String(value);
}

/** The declared types of columns with shapes, in both formats that SQLite has for them. */
const shapeType = /^(?:geometry|point|linestring|polygon|multipoint|multilinestring|multipolygon|geometrycollection|geomcollection)$/i;

/** A column's declared type is only a hint, and an expression has none, so the first value decides, unless all are NULL or empty. */
function kindOf(type: string, found: Value | undefined): ValueKind {
    const first = found instanceof Uint8Array ? wholeText(found) : found;
    if (typeof first === "string") {
        const [kind] = /json|datetime|timestamp|date|time/i.exec(type) ?? [];
        const named = { json: "json", datetime: "timestamp", timestamp: "timestamp", date: "date", time: "time" } as const;
        return kind ? named[kind.toLowerCase() as keyof typeof named] : "text";
    }
    if (first instanceof Uint8Array) {
        return isSqliteGeometry(first) ? "spatial" : "binary";
    }
    if (typeof first === "number" || typeof first === "bigint") {
        return "number";
    }
    if (shapeType.test(type)) {
        return "spatial";
    }
    return /blob/i.test(type) ? "binary" : /int|real|floa|doub|num|dec/i.test(type) ? "number" : "text";
}

/** SQLite names the wrong word but not its position. The position is the first one where the text up to and including the word fails with the same message. */
function placeOf(message: string, text: string, prepare: (text: string) => void): Message["place"] {
    const [, unexpected, unknown] = /near "(.+?)": syntax error|no such \w+: (.+)/s.exec(message) ?? [];
    const word = unexpected ?? unknown;
    if (!word) {
        return undefined;
    }
    const failsUpTo = (from: number): boolean => {
        try {
            prepare(text.slice(0, from + word.length));
        } catch (error) {
            return (error as Error).message === message;
        }
        return false;
    };
    const places: number[] = [];
    for (let from = text.indexOf(word); from >= 0; from = text.indexOf(word, from + 1)) {
        places.push(from);
    }
    let found: number | undefined;
    if (unexpected === undefined) {
        const end = performance.now() + searchLimit;
        found = places.find((from) => performance.now() < end && failsUpTo(from));
    } else {
        // All longer texts fail with the same message, so a binary search finds the first one.
        let [low, high] = [0, places.length];
        while (low < high) {
            const middle = (low + high) >> 1;
            [low, high] = failsUpTo(places[middle]!) ? [low, middle] : [middle + 1, high];
        }
        found = places[low];
    }
    return found === undefined ? undefined : { from: found, to: found + word.length };
}

/** Whether a value says something about the others. Columns of numbers that were filled from a CSV file have empty texts, too. */
const isTelling = (value: Value): boolean => value !== null && value !== "";

async function readRows(statement: StatementSyncInstance, parameters: Value[], sink: Sink, signal: AbortSignal): Promise<void> {
    const rows = iterateRows<Value[]>(statement, ...parameters) as Iterator<Value[], undefined>;
    let since = performance.now();
    let next = rows.next();
    const described = statement.columns();
    const unknown = new Set(described.keys());
    /** The rows before the first one in which all columns have had a value that tells their kind. */
    const first: Value[][] = [];
    while (!next.done) {
        next.value.forEach((value, at) => isTelling(value) && unknown.delete(at));
        if (unknown.size === 0 || performance.now() - since > turn) {
            break;
        }
        first.push(next.value);
        next = rows.next();
    }
    const columns = described.map(({ name, type }, at): ResultColumn => {
        const value = [...first, next.value].find((row) => row && isTelling(row[at]!))?.[at];
        return { name, type: type ?? "", kind: kindOf(type ?? "", value) };
    });
    const result = sink.result(columns);
    try {
        first.forEach((row) => void result.add(row.map(cellOf)));
        since = performance.now();
        for (let count = 1; !next.done && !signal.aborted; count++) {
            const rest = result.add(next.value.map(cellOf));
            if (rest || (count % 256 === 0 && performance.now() - since > turn)) {
                await (rest ?? new Promise(setImmediate));
                since = performance.now();
            }
            next = rows.next();
        }
    } finally {
        result.end(next.done ? "complete" : "cut off");
        rows.return?.();
    }
}

/** Identifies a file, since another one can take its name. */
function identityOf(file: string): string | undefined {
    const found = statSync(file, { throwIfNoEntry: false });
    return found && `${found.dev} ${found.ino}`;
}

function openDatabase({
    connection: { file = "", readOnly = false },
    onlyQueries,
    takesQuotedTexts = false,
}: Parameters<OpenSession>[0]): DatabaseSyncInstance {
    // If the name is mistyped, the driver would create a new database.
    if (!existsSync(file)) {
        throw Object.assign(new Error(`There is no file ${file}.`), { code: "ENOENT" });
    }
    // Off, as in SQLite's own console. Scripts that drop a table and recreate it rely on that: otherwise rows in other tables would be
    // deleted too.
    const database = new DatabaseSync(file, {
        readOnly,
        timeout: lockPatience,
        enableForeignKeyConstraints: false,
        enableDoubleQuotedStringLiterals: takesQuotedTexts,
    });
    if (onlyQueries) {
        database.setAuthorizer((action, name, value) =>
            queryActions.has(action) || (action === usesPragma && isQuestion(name, value)) || opensTree(action, name) ? allowed : refused,
        );
    } else if (readOnly) {
        // VACUUM INTO would still write a copy into a new file.
        database.setAuthorizer((action, path) =>
            action === attachesFile && path !== null && !(existsSync(path) && statSync(path).size > 0) ? refused : allowed,
        );
    }
    try {
        database.prepare("select count(*) from sqlite_schema").get();
    } catch (error) {
        database.close();
        if (isCode(error, codes.busy)) {
            throw Object.assign(new Error(`${file} is locked by another program. Connect again when it has finished.`), {
                code: "SQLITE_BUSY",
            });
        }
        throw isCode(error, codes.notADatabase) ? new Error(`${file} isn't a SQLite database, or it is encrypted.`) : error;
    }
    return database;
}

export const openSqliteSession: (...given: Parameters<OpenSession>) => Promise<SqliteSession> = async (target) => {
    const { file = "" } = target.connection;
    watchParent();
    let identity = identityOf(file);
    let database = openDatabase(target);
    /** The write-ahead log, if the database had one from the start. It stays the same while the session is open. */
    const log = identityOf(`${file}-wal`);
    const prepare = (text: string): StatementSyncInstance =>
        database.prepare(text, { returnArrays: true, readBigInts: true, expandedSQL: true });

    /** Opens the file again if another program has replaced it. Otherwise the session would go on reading the old one, which has no name. */
    function followFile(sink: Sink): void {
        const now = database.isTransaction ? identity : identityOf(file);
        if (now === identity) {
            return;
        }
        const [mode] = prepare("pragma journal_mode").get() as [string];
        if (mode === "wal") {
            const left = identityOf(`${file}-wal`);
            const danger = ` But first delete ${file}-wal and ${file}-shm: they belong to the old file, and SQLite would write its rows into the new one.`;
            const why = `Another program has replaced ${file}. To use the new file, close this tab and open it again.`;
            throw new Error(`${why}${left !== undefined && left === (log ?? left) ? danger : ""}`);
        }
        const before = database;
        database = openDatabase(target);
        identity = now;
        before.close();
        const text = `Another program has replaced ${file}. The new file is used from now on. Temporary tables and settings are gone.`;
        sink.message({ severity: "info", text });
    }

    let cancelled = new AbortController();

    /** Returns the number of rows changed so far, including those by triggers, and by the last statement alone. */
    const countChanges = (): number[] => (prepare("select total_changes(), changes()").get() as bigint[]).map(Number);

    async function runOne(
        statement: StatementSyncInstance,
        text: string,
        parameters: Value[],
        sink: Sink,
        signal: AbortSignal,
    ): Promise<void> {
        const [before] = countChanges();
        if (statement.columns().length > 0) {
            await readRows(statement, parameters, sink, signal);
        } else {
            statement.run(...parameters);
        }
        const [after, own] = countChanges();
        // For a view, its triggers make all the changes.
        const changed = after === before ? 0 : own! || after! - before!;
        if (changed > 0 || (statement.columns().length === 0 && changesData(text))) {
            sink.changed(changed);
        }
    }

    function messageOf(error: Error, text: string): Message {
        const place = placeOf(error.message, text, prepare);
        return {
            severity: "error",
            text: error.message,
            ...(isCode(error, codes.busy) && {
                detail: "Another program is writing to the file, or another tab has an open transaction there. Run the statement again when that has ended.",
            }),
            ...(place && { place }),
        };
    }

    return {
        server: `SQLite ${(prepare("select sqlite_version()").get() as [string])[0]}`,
        number: String(process.pid),
        async run({ text, parameters = [] }, sink) {
            cancelled = new AbortController();
            const { signal } = cancelled;
            let rest = text;
            try {
                followFile(sink);
                // The driver runs the first statement of a text and ignores the others.
                while (!isBlank(rest) && !signal.aborted) {
                    const statement = prepare(rest);
                    const own = statement.expandedSQL ?? rest;
                    // With parameters, this differs from the statement's own text.
                    const length = rest.startsWith(own) ? own.length : rest.length;
                    await runOne(statement, rest, parameters, sink, signal);
                    rest = rest.slice(length);
                }
            } catch (error) {
                const { place, ...message } = messageOf(error as Error, rest);
                const before = text.length - rest.length;
                sink.message({ ...message, ...(place && { place: { from: place.from + before, to: place.to + before } }) });
                return false;
            }
            if (signal.aborted) {
                sink.message({ severity: "error", text: "Cancelled." });
            }
            return !signal.aborted;
        },
        runForRows(insert, rows) {
            const run = rowInserter(insert, prepare);
            const refused: { row: number; why: string }[] = [];
            const { isTransaction } = database;
            let row = 0;
            for (const values of rows) {
                try {
                    if (run(values) === 0) {
                        refused.push({ row, why: "A trigger rejected this row or stored it elsewhere" });
                    }
                } catch (error) {
                    // A trigger may end the whole transaction. The rows after that would then be committed one by one.
                    const isEnded = isTransaction && !database.isTransaction;
                    if (isEnded || ![codes.constraint, codes.mismatch, codes.tooBig].some((code) => isCode(error, code))) {
                        throw error;
                    }
                    refused.push({ row, why: (error as Error).message });
                }
                row++;
            }
            return refused;
        },
        allowShadowTables: () => database.enableDefensive(false),
        ping: () => Promise.resolve(),
        cancel() {
            cancelled.abort();
        },
        transaction: () => (database.isTransaction ? "open" : "none"),
        database: () => undefined,
        async close() {
            database.close();
            await collectStatements();
        },
    };
};
