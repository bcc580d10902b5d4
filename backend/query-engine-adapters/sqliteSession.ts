import { existsSync, statSync } from "node:fs";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { DatabaseSync, type StatementSyncInstance } from "@photostructure/sqlite";
import { isSqliteGeometry } from "../exportTransforms/index.ts";
import { watchParent } from "../processes/parentWatch.ts";
import type { Cell, EngineSession, Message, OpenSession, ResultColumn, Sink, ValueKind } from "../sessions/engineSession.ts";
import { changesData } from "./firstWord.ts";
import { iterateRows } from "./sqliteDriver.ts";

/** How long a statement waits for another program's lock (ms). Nothing can be cancelled meanwhile. */
const lockPatience = 1000;
/** How long to search for the position of an unknown name (ms). */
const searchLimit = 50;
/** How long rows are read (ms) before a cancel can come in between. */
const turn = 10;

type Value = string | number | bigint | Uint8Array | null;

export interface SqliteSession extends EngineSession {
    /** Runs a statement for each row of values, and answers what is said of the rows that break a constraint. */
    runForRows(text: string, rows: Iterable<Value[]>): { row: number; why: string }[];
    /** Lets the tables be written in which virtual ones keep their rows. */
    allowShadowTables(): void;
}

interface SqliteError extends Error {
    errcode?: number;
}

/** Nothing but comments and ends of statements. */
const isBlank = (text: string): boolean => /^(?:\s|;|--.*(?:\n|$)|\/\*[^*]*(?:\*(?!\/)[^*]*)*(?:\*\/|$))*$/.test(text);

/** What an authorizer is asked, and how it refuses. */
const attachesFile = 24;
/** A mere query reads columns, selects, calls functions and repeats itself. */
const queryActions = new Set([20, 21, 31, 33]);
/** A pragma with a value is a setting, which may lock the file for everybody, unless it only tells about what it is given. */
const usesPragma = 19;
const isQuestion = (pragma: string | null, value: string | null): boolean =>
    value === null
        ? !/^(?:wal_checkpoint|optimize|incremental_vacuum)$/i.test(pragma ?? "")
        : /_(?:x?info|list|check)$/i.test(pragma ?? "");
const [allowed, refused] = [0, 1];

/** Of the extended codes only the last byte counts. */
const codes = { busy: 5, tooBig: 18, constraint: 19, mismatch: 20, notADatabase: 26 };
const isCode = (error: unknown, code: number): boolean => ((error as SqliteError).errcode ?? 0) % 256 === code;

/**
 * The driver holds a closed database until its statements are collected, so none is kept. Only then are its files put in order: what others
 * copy would lack the latest changes until somebody else has opened it.
 */
async function collectStatements(): Promise<void> {
    setFlagsFromString("--expose-gc");
    (runInNewContext("gc") as () => void)();
    await new Promise(setImmediate);
}

/** A number with a fraction is told from a whole one by its text, too. */
function textOfNumber(value: number): string {
    const text = String(value);
    return /^-?\d+$/.test(text) ? `${text}.0` : text;
}

const cellOf = (value: Value): Cell =>
    value === null || typeof value === "string" || value instanceof Uint8Array
        ? value
        : typeof value === "number"
          ? textOfNumber(value)
          : String(value);

/** What columns of shapes are declared as in the two forms that SQLite has for them. */
const shapeType = /^(?:geometry|point|linestring|polygon|multipoint|multilinestring|multipolygon|geometrycollection|geomcollection)$/i;

/** A column's declared type is a hint only, and an expression has none: then the first value tells. */
function kindOf(type: string, first: Value | undefined): ValueKind {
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

async function readRows(statement: StatementSyncInstance, parameters: Value[], sink: Sink, signal: AbortSignal): Promise<void> {
    const rows = iterateRows<Value[]>(statement, ...parameters) as Iterator<Value[], undefined>;
    let next = rows.next();
    const columns = statement
        .columns()
        .map(({ name, type }, at): ResultColumn => ({ name, type: type ?? "", kind: kindOf(type ?? "", next.value?.[at]) }));
    const result = sink.result(columns);
    try {
        let since = performance.now();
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

export const openSqliteSession: (...given: Parameters<OpenSession>) => Promise<SqliteSession> = async ({ connection, onlyQueries }) => {
    const { file = "", readOnly = false } = connection;
    // The driver would make a new database of a mistyped name.
    if (!existsSync(file)) {
        throw Object.assign(new Error(`There is no file ${file}.`), { code: "ENOENT" });
    }
    watchParent();
    // As in SQLite's own console. Scripts that drop a table and make it anew count on it: otherwise rows elsewhere would go with it.
    const database = new DatabaseSync(file, { readOnly, timeout: lockPatience, enableForeignKeyConstraints: false });
    if (onlyQueries) {
        database.setAuthorizer((action, name, value) =>
            queryActions.has(action) || (action === usesPragma && isQuestion(name, value)) ? allowed : refused,
        );
    } else if (readOnly) {
        // VACUUM INTO writes a copy into a new file all the same.
        database.setAuthorizer((action, path) =>
            action === attachesFile && path !== null && !(existsSync(path) && statSync(path).size > 0) ? refused : allowed,
        );
    }
    const prepare = (text: string): StatementSyncInstance =>
        database.prepare(text, { returnArrays: true, readBigInts: true, expandedSQL: true });
    try {
        prepare("select count(*) from sqlite_schema").get();
    } catch (error) {
        database.close();
        if (isCode(error, codes.busy)) {
            throw Object.assign(new Error(`${file} is locked by another program. Connect again when it has finished.`), {
                code: "SQLITE_BUSY",
            });
        }
        throw isCode(error, codes.notADatabase) ? new Error(`${file} isn't a SQLite database, or it is encrypted.`) : error;
    }
    let cancelled = new AbortController();

    /** Rows changed until now with those of triggers, and by the last statement without them. */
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
        // The triggers of a view do all of its work.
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
                // The driver runs the first statement of a text and passes over the others.
                while (!isBlank(rest) && !signal.aborted) {
                    const statement = prepare(rest);
                    const own = statement.expandedSQL ?? rest;
                    // With parameters it isn't the text itself.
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
        runForRows(text, rows) {
            const statement = prepare(text);
            const refused: { row: number; why: string }[] = [];
            const { isTransaction } = database;
            let row = 0;
            for (const values of rows) {
                try {
                    if (Number(statement.run(...values).changes) === 0) {
                        refused.push({ row, why: "A trigger kept this row out, or put it elsewhere" });
                    }
                } catch (error) {
                    // A trigger may end the whole transaction, and each further row would stay.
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
