/*
 * Tests the schema comparison with random changes and counts how they end. For each try, two
 * databases are created from the same schema and one of them is changed. The comparison then plans
 * a script that makes the target like the source, and `makeAlike` runs it. The server's own
 * descriptions, taken before and after, decide whether the two really became the same. `bench`
 * does this for each server that can be started, and the random numbers begin at the same seed for
 * each of them.
 */
import { execFile } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import type { AskRows } from "../../backend/catalogQuery.ts";
import type { Target } from "../../backend/connections/savedConnection.ts";
import { planChanges } from "../../backend/schema-compare/changePlan.ts";
import { normalizeCompareOptions } from "../../backend/schema-compare/compareOptions.ts";
import { openDatabase } from "../../backend/schema-compare/openedDatabase.ts";
import { compareSchemas } from "../../backend/schema-compare/schemaComparison.ts";
import { readSchema } from "../../backend/schema-compare/schemaReading.ts";
import { StatementError, type BackendSession } from "../../backend/sessions/backendSession.ts";
import { runSteps, structureNumber } from "../../backend/table-designer/runSteps.ts";
import type { Measure } from "../bench.ts";
import type { StartServer } from "../databaseServers.ts";
import { startMariadb } from "../mariadb.ts";
import { startMysql } from "../mysql.ts";
import { startPostgresql } from "../postgresql.ts";
import type { EngineChanges } from "./alike/engineChanges.ts";
import { mariadbChanges, mysqlChanges } from "./alike/mysqlChanges.ts";
import { pgsqlChanges } from "./alike/pgsqlChanges.ts";
import { randomNumbers } from "./day/user.ts";

const seed = Number(process.env.SEED ?? 7);
const count = Number(process.env.CHANGES ?? 100);

type Engine = "pgsql" | "mysql";
type Outcome = "identical" | "refused beforehand" | "different";
/**
 * Nobody keeps the controller, so this signal never aborts.
 */
const newSignal = (): AbortSignal => new AbortController().signal;

/**
 * Gives `work` a session of its own on one database and closes it even if `work` throws. Calls can
 * be nested, which is how target and source are open at the same time.
 */
async function within<Result>(engine: Engine, port: number, database: string, work: (ask: AskRows) => Promise<Result>): Promise<Result> {
    const user = engine === "pgsql" ? "postgres" : "root";
    const connection = { id: database, name: database, engine, host: "127.0.0.1", port, user, database, tls: "off" };
    const session = await openDatabase({ connection, secrets: {} } as Target, newSignal());
    try {
        return await work(session.ask);
    } finally {
        await session.close();
    }
}

/**
 * Makes the target like the source, as the window does when every difference is ticked. "identical" means only that the script promises it.
 */
async function makeAlike(engine: Engine, ask: AskRows, askSource: AskRows): Promise<{ outcome: Outcome; why: string[] }> {
    const { schema: target } = await readSchema(engine, ask, () => {});
    const { schema: source } = await readSchema(engine, askSource, () => {});
    const sides = [
        { schema: target, ask },
        { schema: source, ask: askSource },
    ] as const;
    // The target comes first in `sides`, and swapping the two would turn the direction of the
    // script around.
    const { objects, sameness } = await compareSchemas(engine, ...sides, normalizeCompareOptions());
    const taken = new Set(objects.filter(({ state }) => state !== "equal").map(({ key }) => key));
    const plan = await planChanges(engine, { target, source, sameness }, taken, {
        ask,
        // The first cell of the first row, as a number.
        count: async (text) => Number((await ask({ text }))[0]?.[0]),
    });
    // One reason is enough to give up, whether an object was left out of the plan or a step is
    // expected to fail. None of the plan's steps has run by then, so the target is unchanged.
    const told = [...plan.left.map(({ why }) => why), ...plan.steps.flatMap(({ fails }) => fails ?? [])];
    if (told.length > 0) {
        return { outcome: "refused beforehand", why: told };
    }
    const rows = (statement: string | { text: string }) => ask(typeof statement === "string" ? { text: statement } : statement);
    // Only these three members exist, and the cast hides that from the compiler. If `runSteps` or
    // `structureNumber` comes to need another member of a session, it has to be added here.
    const session = { rows, query: rows, isLost: () => false } as unknown as BackendSession;
    for (const steps of [plan.ahead, plan.steps]) {
        // `structureNumber` is asked again for each of the two lists, since the steps in `ahead`
        // may already have changed the structure. A refusal in the first list means that the
        // second isn't run.
        const refused = await runSteps(session, engine, steps, newSignal(), () => {}, await structureNumber(session, engine));
        if (refused) {
            return { outcome: "different", why: [`${refused.error.message} in ${refused.step?.sql}`] };
        }
    }
    return { outcome: "identical", why: [] };
}

/** The parts that the other side doesn't have. */
const only = (parts: string[], others: string[]): string[] => parts.filter((part) => !others.includes(part));

/** The lines of a part that the other side doesn't have, or all lines if only their order differs. */
function ownLines(part: string, others: string[]): string {
    // A line counts as known if it occurs in any part of the other side, not just in the matching
    // one. If a table differs only in one column, just that column's line is left.
    const lines = only(part.split("\n"), others.join("\n").split("\n"));
    return (lines.length > 0 ? lines : [part]).join("\n");
}

async function runAll(ask: AskRows, statements: string[]): Promise<void> {
    for (const text of statements) {
        await ask({ text });
    }
}

async function measureEngine(engine: Engine, port: number, { schema, kinds, describe }: EngineChanges): Promise<Record<Outcome, number>> {
    // The same seed gives the same changes only while the draws keep their order. Adding a
    // function to `kinds`, or a query whose rows come in another order, shifts the later picks.
    const random = randomNumbers(seed);
    const pick = <Item>(list: readonly Item[]): Item | undefined => list[Math.floor(random() * list.length)];
    // Flattened, so that `pick` chooses among functions, not kinds: a kind with ten functions has
    // ten entries here.
    const all = kinds.flatMap(({ of, by }) => by.map((make) => ({ of, make })));
    const outcomes = { identical: 0, "refused beforehand": 0, different: 0 };
    const names = ["one", "other"] as const;

    /** Makes a random change and returns it, or undefined if the server refuses it. */
    async function changeOne(ask: AskRows): Promise<string | undefined> {
        const { of, make } = pick(all)!;
        const found = pick(await ask({ text: of }));
        if (!found) {
            return undefined;
        }
        const change = make(...found.map(String));
        try {
            await ask({ text: change });
            return change;
        } catch (error) {
            // A change that doesn't suit the object it hit is expected, and the server's refusal
            // just ends this try. Other errors, such as a programming mistake, stop the benchmark.
            if (error instanceof StatementError) {
                return undefined;
            }
            throw error;
        }
    }

    /** Returns undefined if nothing has changed. */
    async function tryOne(): Promise<Outcome | undefined> {
        // Starts afresh, so that no change of an earlier try is left. This session is in a third
        // database because PostgreSQL can't drop the one it is connected to.
        await within(engine, port, engine === "pgsql" ? "postgres" : "test", (ask) =>
            runAll(
                ask,
                names.flatMap((name) => [`drop database if exists ${name}`, `create database ${name}`]),
            ),
        );
        for (const name of names) {
            // Splits at line breaks rather than semicolons, so a procedure body with semicolons
            // stays one statement as long as it is on one line.
            await within(engine, port, name, (ask) => runAll(ask, schema.trim().split("\n")));
        }
        const change = await within(engine, port, "other", changeOne);
        if (change === undefined) {
            return undefined;
        }
        // The comparison either repeats the change or undoes it.
        const [target, source] = random() < 0.5 ? names : names.toReversed();
        // Only "other" was changed. With "one" as the target the script has to repeat the change,
        // and with "other" it has to take it back.
        return within(engine, port, target!, (ask) =>
            within(engine, port, source!, async (askSource) => {
                // Asks both servers' catalogs anew at each call, so it can serve before the script
                // and after it.
                const differences = async (): Promise<string[]> => {
                    const has = await describe({ port, name: target!, ask });
                    const wants = await describe({ port, name: source!, ask: askSource });
                    return [
                        ...only(has, wants).map((part) => `Has: ${ownLines(part, wants)}`),
                        ...only(wants, has).map((part) => `Wants: ${ownLines(part, has)}`),
                    ];
                };
                if ((await differences()).length === 0) {
                    // For example, a default was dropped where there was none.
                    return undefined;
                }
                const made = await makeAlike(engine, ask, askSource);
                // A script that ran without an error isn't proof. If the descriptions still
                // differ, the outcome becomes "different" and what remains is the reason.
                const why = made.outcome === "identical" ? await differences() : made.why;
                const outcome = made.outcome === "identical" && why.length > 0 ? "different" : made.outcome;
                if (outcome === "different") {
                    console.log(`  ${engine}, ${target === "one" ? "repeated" : "undone"}: ${change}`);
                    console.log(why.join("\n").replaceAll(/^/gm, "    "));
                }
                return outcome;
            }),
        );
    }

    // Tries that returned undefined aren't counted, so the three outcomes add up to exactly
    // `count` when the loop ends, however many tries that takes.
    while (Object.values(outcomes).reduce((sum, some) => sum + some, 0) < count) {
        const outcome = await tryOne();
        if (outcome) {
            outcomes[outcome]++;
        }
    }
    return outcomes;
}

/** Starts the server that pg_dump came with, since pg_dump can't describe a newer one. */
const startDumped: StartServer = async (folder) => {
    try {
        await promisify(execFile)("pg_dump", ["--version"]);
        const { stdout } = await promisify(execFile)("pg_config", ["--bindir"]);
        const [initdb, postgres] = ["initdb", "postgres"].map((name) => join(stdout.trim(), name));
        return await startPostgresql(folder, { initdb: initdb!, postgres: postgres! });
    } catch (error) {
        // ENOENT means that a program wasn't found. Undefined makes `bench` skip this server
        // instead of failing.
        if ((error as NodeJS.ErrnoException).code === "ENOENT") {
            return undefined;
        }
        throw error;
    }
};

/**
 * MariaDB and MySQL share the engine "mysql" and differ in their changes. The first word of
 * `needs` becomes the name in the results, as in "MariaDB: identical".
 */
const servers = [
    { engine: "pgsql", start: startDumped, changes: pgsqlChanges, needs: "PostgreSQL with pg_dump and pg_config" },
    { engine: "mysql", start: startMariadb, changes: mariadbChanges, needs: "MariaDB" },
    { engine: "mysql", start: startMysql, changes: mysqlChanges, needs: "MySQL (PELQUIN_MYSQL)" },
] as const;

/**
 * Makes random single changes to a database. The script of a comparison has to make the other side identical, and the servers' own
 * descriptions show whether it does. `SEED` chooses other changes, `CHANGES` their number.
 */
export async function bench(): Promise<Measure[]> {
    const measures: Measure[] = [];
    for (const { engine, start, changes, needs } of servers) {
        const folder = mkdtempSync(join(tmpdir(), "pelquin-bench-"));
        const server = await start(folder);
        if (server) {
            try {
                const outcomes = await measureEngine(engine, server.port, changes);
                measures.push(
                    ...Object.entries(outcomes).map(([name, value]) => ({
                        name: `${needs.split(" ")[0]}: ${name}`,
                        value,
                        unit: `of ${count}`,
                    })),
                );
            } finally {
                // Drops the listeners that were there before, so that none of them reacts to this
                // intended kill. The new one has to be added after that and before the kill.
                server.process.removeAllListeners("exit");
                const exited = once(server.process, "exit");
                // `kill` returns false if the signal couldn't be delivered, for example because
                // the process is gone. Waiting for its exit could then hang.
                if (server.process.kill("SIGKILL")) {
                    await exited;
                }
            }
        } else {
            console.log(`  Skipping ${engine}: ${needs} isn't installed.`);
        }
        rmSync(folder, { recursive: true, force: true });
    }
    return measures;
}
