import type { EngineId } from "../../language/engines.ts";
import { piecesOf } from "../../language/reader/index.ts";
import { sideOf, type Side } from "../database-clone/cloners/cloner.ts";
import type { CloneOutcome, ClonePart, NewDatabase } from "../database-clone/cloneTypes.ts";
import { makeAndTell } from "../database-clone/makeAndTell.ts";
import { databaseIdentity } from "../database-clone/databaseIdentity.ts";
import { makeMysqlDatabase, makePgsqlDatabase } from "../database-clone/newDatabase.ts";
import { setSqliteSettings, sqliteSettings } from "../database-clone/sqliteSettings.ts";
import type { Statement } from "../sessions/engineSession.ts";
import { dataFolder, type BlueprintManifest } from "./databaseBlueprintTypes.ts";
import { parseInlineConstraints } from "./ddl-parse/parseInlineConstraints.ts";
import { parseSequence } from "./ddl-parse/parseSequence.ts";
import { readBundle } from "./readBundle.ts";

export interface BuildOrder {
    /** The path of a blueprint: an archive, or the manifest in a folder. */
    bundle: string;
    copy: NewDatabase;
}

const leadingComments = /^(?:\s+|--[^\n]*(?:\n|$)|\/\*[^]*?\*\/)+/;

/**
 * Statements that must run before the rows are inserted, including unique indexes, which upserts may need. All others run afterwards,
 * because they would affect the rows or are faster then.
 */
const neededByRows =
    /^create\s+(?:or\s+replace\s+)?(?:(?:temp|temporary|unlogged|global|virtual|definer\s*=\s*(?:`[^`]*`|'[^']*'|[^\s`'])+)\s+)*(?:schema|extension|collation|type|domain|sequence|function|procedure|aggregate|package|table|unique\s+index|text\s+search)\b|^alter\s+text\s+search\b/i;

const isData = ({ path }: { path: string }): boolean => path.startsWith(`${dataFolder}/`);
const isSetting = (text: string): boolean => /^set\s/i.test(text);

/** Statements that only work together. */
interface Step {
    path: string;
    statements: Statement[];
}

function statementsOf(engine: EngineId, path: string, text: string): Statement[] {
    return piecesOf(text, engine).flatMap((piece) => {
        if (piece.kind === "command" && piece.name === "delimiter") {
            return [];
        }
        if (piece.kind === "command" || piece.commands) {
            const { start, end } = piece.kind === "command" ? piece : piece.commands![0]!;
            const line = text.slice(start, end).split("\n")[0]!;
            throw new Error(`${path} contains a console command, which isn't allowed in a blueprint: ${line}`);
        }
        const rows = piece.rows && text.slice(piece.rows.start, piece.rows.end);
        return { text: text.slice(piece.start, piece.end), ...(rows !== undefined && { rows }) };
    });
}

/** Splits a statement if its parts must run at different times, because objects need each other. */
function takenApart(engine: EngineId, { text }: Statement): [needed: string, later: string[]] {
    const plain = text.replace(leadingComments, "");
    if (engine !== "sqlite" && /^create\s+(?:\w+\s+)?table\b/i.test(plain)) {
        // In the server's own expressions, a quote is written as \', which the parser doesn't know.
        const readable = engine === "mysql" ? plain.replaceAll(/\\([^])/g, (written, sign) => (sign === "'" ? "''" : written)) : plain;
        // MySQL ignores foreign keys that are defined with a column.
        const { create, foreignKeys, path } = parseInlineConstraints(readable, engine !== "mysql");
        return [create, foreignKeys.length > 0 ? [`ALTER TABLE ${path} ${foreignKeys.map((key) => `ADD ${key}`).join(", ")}`] : []];
    }
    if (engine === "pgsql" && /^create\s+(?:\w+\s+)?sequence\b/i.test(plain)) {
        const { create, own } = parseSequence(plain);
        return [create, own === undefined ? [] : [own]];
    }
    return [text, []];
}

/**
 * The steps of a script that run before the rows, and those that run after them. A setting belongs to the next statement, or to the last
 * one if none follows.
 */
export function stepsOf(engine: EngineId, path: string, text: string): { before: Step[]; after: Step[] } {
    const [before, after]: [Step[], Step[]] = [[], []];
    let settings: Statement[] = [];
    let last: Step | undefined;
    for (const statement of statementsOf(engine, path, text)) {
        const plain = statement.text.replace(leadingComments, "");
        if (isSetting(plain)) {
            settings.push(statement);
            continue;
        }
        const [needed, later] = takenApart(engine, statement);
        last = { path, statements: [...settings, { ...statement, text: needed }] };
        settings = [];
        (neededByRows.test(plain) ? before : after).push(last);
        after.push(...later.map((other) => ({ path, statements: [{ text: other }] })));
    }
    last?.statements.push(...settings);
    return { before, after };
}

/**
 * Runs steps in any order that works: a step that needs another one is tried again after it. Returns the steps that can't run, with the
 * reasons.
 */
async function runAll(steps: readonly Step[], run: (step: Step) => Promise<void>): Promise<{ step: Step; why: string }[]> {
    let waiting: { step: Step; why: string }[] = steps.map((step) => ({ step, why: "" }));
    let count: number;
    do {
        count = waiting.length;
        const left: typeof waiting = [];
        for (const { step } of waiting) {
            await run(step).catch((error: Error) => left.push({ step, why: error.message }));
        }
        waiting = left;
    } while (waiting.length > 0 && waiting.length < count);
    return waiting;
}

async function makeDatabase(
    { engine, options }: BlueprintManifest,
    copy: NewDatabase,
    scripts: readonly { path: string }[],
): Promise<Side & { notes?: Iterable<string>; withOwn?: (text: string) => string }> {
    switch (engine) {
        case "pgsql": {
            const { encoding = "UTF8", collate = "C" } = options;
            const extensions = scripts.flatMap(({ path }) => /^extensions\/(?:[^/]*\.)?([^./]+)\.sql$/.exec(path)?.[1] ?? []);
            const side = await makePgsqlDatabase(copy, { encoding, collate, ctype: collate }, extensions);
            await side.ask({ text: "set check_function_bodies = off" });
            return side;
        }
        case "mysql":
            return makeMysqlDatabase(copy, options.collate ?? "utf8mb4_general_ci");
        case "sqlite": {
            const { makeSqliteDatabase } = await import("../database-clone/newSqliteDatabase.ts");
            const side = sideOf(await makeSqliteDatabase(copy.name, 0));
            await setSqliteSettings(side.ask, sqliteSettings.beforeTables, options);
            await side.ask({ text: "begin" });
            return side;
        }
        default:
            throw new Error("Databases of this engine can't be created from a blueprint yet.");
    }
}

/**
 * Creates a database from a blueprint. Rejects if its tables or rows can't be created. The caller then decides whether to remove the
 * incomplete database.
 */
export async function buildDatabase(
    { bundle, copy }: BuildOrder,
    send: (part: ClonePart) => Promise<void>,
    signal: AbortSignal,
): Promise<CloneOutcome> {
    await send({ is: "step", step: "reading" });
    const { manifest, scripts } = await readBundle(bundle);
    const { engine } = manifest;
    if (engine !== copy.server.connection.engine) {
        throw new Error("The blueprint is for another engine than the server's. Choose a server of the blueprint's engine.");
    }
    const [before, after]: [Step[], Step[]] = [[], []];
    for (const { path, read } of scripts.filter((script) => !isData(script))) {
        const steps = stepsOf(engine, path, await read());
        before.push(...steps.before);
        after.push(...steps.after);
    }
    signal.throwIfAborted();

    await send({ is: "step", step: "structure" });
    const side = await makeAndTell(copy, send, () => makeDatabase(manifest, copy, scripts));
    const cancel = (): void => side.session.cancel();
    signal.addEventListener("abort", cancel);
    const run = async ({ statements }: Step): Promise<void> => {
        signal.throwIfAborted();
        if (engine === "mysql") {
            // The SQL mode of each file, unless the file sets another one.
            await side.ask({ text: "set sql_mode = ''" });
        }
        for (const statement of statements) {
            await side.ask({ ...statement, text: side.withOwn?.(statement.text) ?? statement.text });
        }
    };
    try {
        await send({ is: "identified", identity: await databaseIdentity(copy) });
        const left = await runAll(before, run);
        signal.throwIfAborted();
        const table = left.find(({ step }) => step.path.startsWith("tables/"));
        if (table) {
            throw new Error(`${table.step.path} can't be created: ${table.why}`);
        }

        await send({ is: "step", step: "rows" });
        for (const { path, read } of scripts.filter(isData)) {
            const named = { schema: "", name: path.slice(dataFolder.length + 1).replace(/\.sql$/, "") };
            await send({ is: "copying", table: named, rows: 0, state: "copying" });
            for (const statement of statementsOf(engine, path, await read())) {
                signal.throwIfAborted();
                await side.ask(statement).catch((error: Error) => {
                    throw new Error(`${path}: ${error.message}`, { cause: error });
                });
            }
            await send({ is: "copying", table: named, rows: 0, state: "copied" });
        }

        await send({ is: "step", step: "keys" });
        const lacking = await runAll([...left.map(({ step }) => step), ...after], run);
        signal.throwIfAborted();
        if (engine === "sqlite") {
            await setSqliteSettings(side.ask, sqliteSettings.afterTables, manifest.options);
            await side.ask({ text: "commit" });
        }
        return { notes: [...(side.notes ?? []), ...lacking.map(({ step, why }) => `${step.path}: ${why}`)] };
    } finally {
        signal.removeEventListener("abort", cancel);
        if (side.session.transaction() === "open") {
            // The user may want to keep what has been created so far.
            await side.ask({ text: "commit" });
        }
        await side.session.close();
    }
}
