/*
 * Times the import of a CSV file with a million rows into PostgreSQL, MariaDB and SQLite, and
 * compares the first with a plain COPY of the same file. The header of the file and the import's
 * plan both come from `types`, but the values in `writeRows` and the table in `copyFile` repeat
 * its order by hand, so a changed column has to be changed in all three. The imports run one after
 * another through the same `processes`, and each has to write all rows to count.
 */
import { createReadStream, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { once } from "node:events";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { DatabaseSync } from "@photostructure/sqlite";
import { Client } from "pg";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { FileColumn, ImportTarget } from "../../backend/data-import/importTypes.ts";
import { doJob } from "../../backend/processes/job.ts";
import { createProcesses } from "../../backend/processes/processes.ts";
import type { Measure } from "../bench.ts";
import { startMariadb } from "../mariadb.ts";
import { startPostgresql } from "../postgresql.ts";
import { buildApp } from "../setup.mjs";
import { largestProcess } from "./sessions.ts";

const million = 1_000_000;
const types: [name: string, type: FileColumn["type"]][] = [
    ["id", { kind: "integer", bits: 64 }],
    ["name", { kind: "text" }],
    ["mail", { kind: "text", length: 80 }],
    ["amount", { kind: "decimal", precision: 12, scale: 2 }],
    ["made", { kind: "timestamp", digits: 0 }],
    ["day", { kind: "date" }],
    ["paid", { kind: "boolean" }],
    ["size", { kind: "integer", bits: 32 }],
    ["ratio", { kind: "float", bits: 64 }],
    ["code", { kind: "uuid" }],
];
/**
 * `from` is the index in `types`, and so the position in the file: 0 for `id`, 9 for `code`.
 */
const columns = types.map(([name, type], from): FileColumn => ({ name, type, from, empty: "null" }));

const two = (value: number): string => String(value).padStart(2, "0");

function writeRows(file: string): void {
    const lines = [types.map(([name]) => name).join(",")];
    for (let row = 1; row <= million; row++) {
        // The day stays within 1 to 28, so the date exists in every month. Row 30 gives month 1 +
        // 6 and day 1 + 2, which is 2026-07-03.
        const day = `2026-${two(1 + (row % 12))}-${two(1 + (row % 28))}`;
        const code = `0b5ffd5c-3a1e-4f0a-8a2b-${String(row).padStart(12, "0")}`;
        const values = [
            row,
            `Customer ${row % 5000}`,
            `someone${row}@example.com`,
            `${row % 9999}.${two(row % 100)}`,
            `${day} 07:${two(row % 60)}:00`,
        ];
        // The order must match `types`. No value contains a comma, a quote or a line break, so
        // joining is enough and nothing needs quoting.
        lines.push([...values, day, row % 3 === 0, row % 1000, row / 7, code].join(","));
    }
    writeFileSync(file, `${lines.join("\n")}\n`);
}

/** Copies the file as the server's own client does: its bytes are sent unchanged. */
async function copyFile(port: number, file: string): Promise<number> {
    const client = new Client({ host: "127.0.0.1", port, user: "postgres", database: "postgres", password: "", ssl: false });
    await client.connect();
    // Each of the four runs starts with an empty table. Connecting and creating it happen before
    // the clock starts.
    await client.query(
        "drop table if exists plain; create table plain (id bigint, name text, mail varchar(80), amount numeric(12,2), made timestamp, day date, paid boolean, size int, ratio float8, code uuid)",
    );
    const since = performance.now();
    interface Wire {
        stream: NodeJS.WritableStream & { writableNeedDrain: boolean };
        sendCopyFromChunk(chunk: Buffer): void;
        endCopyFrom(): void;
    }
    await new Promise<void>((resolve, reject) => {
        // An object with its own `submit` takes the place of a normal query, and the client passes
        // the server's replies to its handlers. The server first answers that it is ready for
        // data, then the file is sent, and the promise resolves when the server is ready for the
        // next query. The measured time therefore includes the server's work after the last byte.
        client.query({
            submit: (wire: { query(text: string): void }) => wire.query("copy plain from stdin (format csv, header)"),
            async handleCopyInResponse(wire: Wire) {
                for await (const chunk of createReadStream(file)) {
                    wire.sendCopyFromChunk(chunk as Buffer);
                    // Waits while the socket's buffer is full. Otherwise a file that is read
                    // faster than it is sent would pile up in memory.
                    if (wire.stream.writableNeedDrain) {
                        await once(wire.stream, "drain");
                    }
                }
                wire.endCopyFrom();
            },
            handleCommandComplete() {},
            handleError: reject,
            handleReadyForQuery: resolve,
        } as never);
    });
    const time = performance.now() - since;
    await client.end();
    return time;
}

/** A million rows of a CSV file, read and written by the import's own process. */
export async function bench(): Promise<Measure[]> {
    await buildApp();
    // Imported here and not at the top, so that the module is loaded only after the build.
    const { processProgram } = await import("../sessionTest.ts");
    const folder = mkdtempSync(join(tmpdir(), "pelquin-bench-"));
    const file = join(folder, "rows.csv");
    writeRows(file);
    const processes = createProcesses(processProgram);
    // As in the app.
    processes.keepSpare();
    const measures: Measure[] = [];
    const form = { kind: "delimited", encoding: "utf-8", delimiter: ",", hasNames: true, width: columns.length } as const;
    const plan = { file, form, decimalComma: false, columns };
    let tables = 0;
    // The highest value seen at any progress report. The measure is taken before MariaDB and
    // SQLite start, so it covers only the PostgreSQL imports.
    let memory = 0;

    async function importInto(engine: SavedConnection["engine"], more: Partial<SavedConnection>): Promise<number> {
        const connection = { id: engine, name: engine, engine, tls: "off", ...more } as const;
        // The counter gives each import a table of its own, from `imported0` on, so `isNew` holds
        // although PostgreSQL gets the same rows four times.
        const target: ImportTarget = { target: { connection, secrets: {} }, schema: "", table: `imported${tables++}`, isNew: true };
        const order = { target, plan, options: { stopsAtBadRow: true } };
        const since = performance.now();
        const { written } = await doJob(processes, "import", order, new AbortController().signal, () => {
            memory = Math.max(memory, largestProcess() ?? 0);
        });
        // An incomplete import would look faster than it is, so it ends the benchmark instead.
        if (written !== million) {
            throw new Error(`${written} rows were written.`);
        }
        return performance.now() - since;
    }

    const postgresql = (await startPostgresql(folder))!;
    let longestWait = 0;
    const times: [own: number, ours: number][] = [];
    // Alternates, so that other load on the machine slows down both.
    for (let time = 0; time < 4; time++) {
        const own = await copyFile(postgresql.port, file);
        // Watches the event loop of this process, and only during the import, so that the work of
        // `copyFile` isn't counted. `max` is in nanoseconds: 12,000,000 becomes 12 ms.
        const delay = monitorEventLoopDelay({ resolution: 1 });
        delay.enable();
        times.push([own, await importInto("pgsql", { host: "127.0.0.1", port: postgresql.port, user: "postgres", database: "postgres" })]);
        delay.disable();
        longestWait = Math.max(longestWait, delay.max / 1e6);
    }
    // Other load can only add time, so the fastest of the four runs comes closest to the real
    // cost. The two minimums can come from different rounds.
    const own = Math.min(...times.map(([time]) => time));
    const ours = Math.min(...times.map(([, time]) => time));
    measures.push(
        { name: "PostgreSQL: 1 million rows of 10 columns", value: ours / 1000, unit: "s" },
        { name: "  the server's own loader", value: own / 1000, unit: "s" },
        { name: "  import / server's loader", value: ours / own, unit: "" },
        { name: "  memory of the import's process", value: memory, unit: "MB" },
        { name: "  longest wait of another request in the meantime", value: longestWait, unit: "ms" },
    );
    // The figures are complete and the data is no longer needed. Stopping the server now also
    // keeps it from taking time from the next imports.
    postgresql.process.kill("SIGKILL");

    const mariadbFolder = mkdtempSync(join(tmpdir(), "pelquin-bench-"));
    const mariadb = await startMariadb(mariadbFolder);
    // Without a MariaDB server, its measure is left out and the benchmark goes on.
    if (mariadb) {
        const time = await importInto("mysql", { host: "127.0.0.1", port: mariadb.port, user: "root", database: "test" });
        measures.push({ name: "MariaDB: the same rows", value: time / 1000, unit: "s" });
        mariadb.process.kill("SIGKILL");
    }
    const database = join(folder, "rows.db");
    new DatabaseSync(database).close();
    measures.push({ name: "SQLite: the same rows", value: (await importInto("sqlite", { file: database })) / 1000, unit: "s" });
    // The processes end before the folders with their files are deleted.
    await processes.end();
    for (const path of [folder, mariadbFolder]) {
        rmSync(path, { recursive: true, force: true });
    }
    return measures;
}
