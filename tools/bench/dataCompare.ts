/*
 * Measures how long the data comparison takes on two tables of a million rows, and sets that
 * against merely reading the same rows. It fills a PostgreSQL database and copies it, then fills
 * SQLite and, if it starts, MariaDB by formulas that give matching rows. Known differences are put
 * into the target side only, so the counts reported by the comparison job can be checked before
 * its time is accepted. Each comparison adds four figures to the result, and the servers and
 * folders are removed at the end.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import type { Target } from "../../backend/connections/savedConnection.ts";
import type { PairOutcome } from "../../backend/data-compare/compareTypes.ts";
import { openRowStream } from "../../backend/data-compare/rowStream.ts";
import { doJob } from "../../backend/processes/job.ts";
import { createProcesses } from "../../backend/processes/processes.ts";
import { askSession } from "../../backend/metaInfo/askSession.ts";
import { openEngineSession } from "../../backend/sessions/openEngineSession.ts";
import type { Measure } from "../bench.ts";
import { startMariadb } from "../mariadb.ts";
import { startPostgresql } from "../postgresql.ts";
import { buildApp } from "../setup.mjs";
import { largestProcess } from "./sessions.ts";

const million = 1_000_000;
/**
 * These must match the columns made by the SQL below. They give the select list when reading and
 * the column pairs when comparing, with id as the key.
 */
const names = ["id", "name", "mail", "amount", "made", "day", "paid", "size", "ratio", "code"];

/** Every 1000th row differs, and two of every 10,000 are missing. */
const differences = (table: string): string[] => [
    `update ${table} set size = size + 1 where id % 1000 = 5`,
    `delete from ${table} where id % 10000 in (7, 8)`,
];

/**
 * Every value follows from the row number, so separately filled engines agree: row 301 has size
 * 301 and day 2026-01-02. The code column is the exception, being an md5 in PostgreSQL and the
 * padded number in the other two, so PostgreSQL can only be compared with its own copy. MySQL
 * divides by 7e0 because 7.0 would give a decimal instead of a float. The seq_1_to_ table comes
 * from MariaDB's sequence engine.
 */
const rowsInSql: Partial<Record<Target["connection"]["engine"], string>> = {
    pgsql: `create table rows_there as select i::bigint as id, 'Customer ' || i % 5000 as name, 'someone' || i || '@example.com' as mail,
        (i % 9999 + 0.25)::numeric(12,2) as amount, timestamp '2026-01-01 07:00:00' + i * interval '1 second' as made, date '2026-01-01' + i % 300 as day,
        i % 3 = 0 as paid, i % 1000 as size, i / 7.0::float8 as ratio, md5(i::text)::uuid as code from generate_series(1, ${million}) i;
        alter table rows_there add primary key (id)`,
    mysql: `create table rows_there (id bigint primary key) as select seq as id, concat('Customer ', seq % 5000) as name, concat('someone', seq, '@example.com') as mail,
        cast(seq % 9999 + 0.25 as decimal(12,2)) as amount, date_add('2026-01-01 07:00:00', interval seq second) as made, date_add(date '2026-01-01', interval seq % 300 day) as day,
        seq % 3 = 0 as paid, seq % 1000 as size, seq / 7e0 as ratio, lpad(seq, 32, '0') as code from seq_1_to_${million}`,
    sqlite: `create table rows_there (id integer primary key, name text, mail text, amount numeric, made datetime, day date, paid boolean, size int, ratio real, code text);
        insert into rows_there with recursive n(i) as (select 1 union all select i + 1 from n where i < ${million})
        select i, 'Customer ' || (i % 5000), 'someone' || i || '@example.com', i % 9999 + 0.25, datetime('2026-01-01 07:00:00', i || ' seconds'), date('2026-01-01', (i % 300) || ' days'),
            i % 3 = 0, i % 1000, i / 7.0, printf('%032d', i) from n`,
};

/**
 * The texts run one after another in one session. VACUUM and CREATE DATABASE can't run inside a
 * transaction, which several statements in one text would form, so callers pass them as texts of
 * their own.
 */
async function run(target: Target, ...texts: string[]): Promise<void> {
    const session = await openEngineSession(target, () => {});
    for (const text of texts) {
        await askSession(session)({ text });
    }
    await session.close();
}

/** How long it takes to read all rows of both sides in order, at the same time. */
async function readBoth(targets: Target[]): Promise<number> {
    const sessions = await Promise.all(targets.map((target) => openEngineSession(target, () => {})));
    // The clock starts after both sessions are open and stops before they close. As both sides are
    // read at once, the time is that of the slower one.
    const since = performance.now();
    await Promise.all(
        sessions.map(async (session) => {
            const rows = await openRowStream(session, `select ${names.join()} from rows_there order by id`);
            while (await rows.next()) {
                // Only the reading is measured.
            }
        }),
    );
    const time = performance.now() - since;
    await Promise.all(sessions.map((session) => session.close()));
    return time;
}

const targetOf = (more: Partial<Target["connection"]> & Pick<Target["connection"], "engine">): Target => ({
    connection: { id: "", name: "", tls: "off", ...more },
    secrets: {},
});

/** Compares a million rows with a million others, within one engine and between two. */
export async function bench(): Promise<Measure[]> {
    await buildApp();
    // Imported here and not at the top, so that the module loads only after the app has been
    // built.
    const { processProgram } = await import("../sessionTest.ts");
    const folder = mkdtempSync(join(tmpdir(), "pelquin-bench-"));
    const mariadbFolder = mkdtempSync(join(tmpdir(), "pelquin-bench-"));
    const processes = createProcesses(processProgram);
    const measures: Measure[] = [];
    async function compare(label: string, target: Target, source: Target): Promise<void> {
        // The faster of two readings counts, which keeps a first run with cold caches from making
        // the comparison look better than it is.
        const reading = Math.min(await readBoth([target, source]), await readBoth([target, source]));
        let memory = 0;
        let outcome: PairOutcome | undefined;
        const rows = { schema: "", name: "rows_there" };
        const columns = names.map((name) => ({ target: name, source: name, isKey: name === "id" }));
        const options = { numbersByValue: true, timesToCommonDigits: true, ignoresCase: false, ignoresBlanks: false, emptyIsNull: false };
        const order = {
            targets: { target, source },
            pairs: [{ pair: { target: rows, source: rows, columns }, file: join(folder, label) }],
            options,
        };
        await doJob(processes, "dataCompare", order, new AbortController().signal, (report) => {
            // Memory is sampled only when the job sends a report, so this is the highest value
            // seen at those moments.
            memory = Math.max(memory, largestProcess() ?? 0);
            if ("outcome" in report) {
                ({ outcome } = report);
            }
        });
        // A fast but wrong comparison must not count. One row in 1000 changed gives 1000, and two
        // in 10,000 deleted give 200; the two sets never overlap, as ids ending in 005 are never
        // among those ending in 0007 or 0008.
        if (!outcome || "failure" in outcome || outcome.changed !== 1000 || outcome.missing !== 200) {
            throw new Error(`${label}: ${JSON.stringify({ ...outcome, columns: undefined })}`);
        }
        // The ratio has no unit: 6000 ms for comparing and 4000 ms for reading give 1.5.
        measures.push(
            { name: `${label}: 1 million rows of 10 columns on each side`, value: outcome.ms / 1000, unit: "s" },
            { name: "  only reading both sides", value: reading / 1000, unit: "s" },
            { name: "  comparison / reading", value: outcome.ms / reading, unit: "" },
            { name: "  memory of the process", value: memory, unit: "MB" },
        );
    }

    const postgresql = (await startPostgresql(join(folder)))!;
    const pgsql = (database: string): Target =>
        targetOf({ engine: "pgsql", host: "127.0.0.1", port: postgresql.port, user: "postgres", database });
    // The copy is made before any difference exists, so both databases start with equal rows. A
    // template database may have no other connections, which holds because this session is the
    // only one.
    await run(pgsql("postgres"), rowsInSql.pgsql!, "create database other template postgres");
    await run(pgsql("other"), ...differences("rows_there"), "vacuum analyze rows_there");
    await run(pgsql("postgres"), "vacuum analyze rows_there");
    await compare("PostgreSQL", pgsql("other"), pgsql("postgres"));

    const sqlite = targetOf({ engine: "sqlite", file: join(folder, "rows.db") });
    // Opening the database creates its file before a session is given the path.
    new DatabaseSync(sqlite.connection.file!).close();
    await run(sqlite, rowsInSql.sqlite!, ...differences("rows_there"));
    const mariadb = await startMariadb(mariadbFolder);
    // MariaDB is optional: without it, this comparison is left out of the result. PostgreSQL is
    // required.
    if (mariadb) {
        const mysql = targetOf({ engine: "mysql", host: "127.0.0.1", port: mariadb.port, user: "root", database: "test" });
        await run(mysql, rowsInSql.mysql!);
        await compare("SQLite and MariaDB", sqlite, mysql);
        mariadb.process.kill("SIGKILL");
    }
    postgresql.process.kill("SIGKILL");
    await processes.end();
    for (const path of [folder, mariadbFolder]) {
        rmSync(path, { recursive: true, force: true });
    }
    return measures;
}
