import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { piecesOf } from "../../language/reader/index.ts";
import { scriptMakers } from "../../language/scripts.ts";
import { databaseServer } from "../../tools/databaseServers.ts";
import { exampleSchemas } from "../../tools/exampleSchemas.ts";
import { exampleMssqlCatalog, exampleOracleCatalog } from "../../tools/exampleCatalogs.ts";
import type { Target } from "../connections/savedConnection.ts";
import { askSession } from "../metaInfo/askSession.ts";
import type { DatabaseSchema } from "../metaInfo/schemaModel.ts";
import { schemaReaders } from "../metaInfo/schemaReaders.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import { schemaDdl } from "./schemaDdl.ts";
import { scriptText } from "./scriptText.ts";

const [postgresql, mariadb] = await Promise.all([databaseServer("postgresql"), databaseServer("mariadb")]);
const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

type Connection = Partial<Target["connection"]>;

async function run(connection: Connection, statements: readonly string[]): Promise<DatabaseSchema> {
    const target = { connection: { id: "x", engine: "sqlite", name: "x", tls: "off", ...connection }, secrets: {} } as Target;
    const session = await openEngineSession(target, () => {});
    try {
        const ask = askSession(session);
        for (const text of statements) {
            await ask({ text }).catch((error: Error) => {
                throw new Error(`${error.message} in ${text}`, { cause: error });
            });
        }
        return await schemaReaders[target.connection.engine](ask);
    } finally {
        await session.close();
    }
}

/** An empty database on the engine's test server. */
async function emptyDatabase(engine: EngineId, name: string): Promise<Connection> {
    if (engine === "sqlite") {
        const file = join(folder, `${name}.db`);
        writeFileSync(file, "");
        return { engine, file };
    }
    const server: Connection =
        engine === "pgsql"
            ? { engine, host: "127.0.0.1", port: postgresql!.port, user: "postgres", database: "postgres" }
            : { engine, host: "127.0.0.1", port: mariadb!.port, user: "root", database: "test" };
    await run(server, [`create database ${name}`]);
    return { ...server, database: name };
}

const engines: EngineId[] = [...(postgresql ? (["pgsql"] as const) : []), ...(mariadb ? (["mysql"] as const) : []), "sqlite"];

const byName = ({ objects }: DatabaseSchema): Record<string, unknown> =>
    Object.fromEntries(objects.map((object) => [`${object.kind} ${object.schema}.${object.name}(${object.signature})`, object]));

test.each(engines)("the DDL of a schema makes the same schema in an empty database: %s", async (engine) => {
    const original = await run(await emptyDatabase(engine, "original"), exampleSchemas[engine]!.trim().split("\n"));
    const { statements, missing } = schemaDdl(engine, original.objects);
    const copy = await run(await emptyDatabase(engine, "copy"), statements);
    expect(byName(copy)).toEqual(byName(original));
    expect(missing).toEqual([]);
    const script = scriptText(engine, statements);
    const pieces = piecesOf(script, engine).filter(({ kind }) => kind === "statement");
    expect(pieces.map(({ start, end }) => script.slice(start, end))).toEqual(statements.map((statement) => statement.trim()));
});

test.runIf(postgresql)("what PostgreSQL writes in other words the first time stays so from then on", async () => {
    const script = [
        "create table public.states (code varchar(10) check (code in ('a', 'b')), n int default null::integer)",
        "create view public.nothing as select null::integer as n, code from public.states where code in ('a', 'b')",
    ];
    const first = await run(await emptyDatabase("pgsql", "words"), script);
    const second = await run(await emptyDatabase("pgsql", "words_2"), schemaDdl("pgsql", first.objects).statements);
    const third = await run(await emptyDatabase("pgsql", "words_3"), schemaDdl("pgsql", second.objects).statements);
    expect(byName(second)).not.toEqual(byName(first));
    expect(byName(third)).toEqual(byName(second));
});

test.each([
    ["mssql", exampleMssqlCatalog, ["The function dbo.Tax is left out: your login may not read its text."]],
    ["oracle", exampleOracleCatalog, ["The trigger HR.EMP_BI is left out: your login may not read its text."]],
] as const)("the DDL of a schema shows no mark in our own editor: %s", async (engine, catalog, left) => {
    const { objects } = await schemaReaders[engine](catalog);
    const { statements, missing } = schemaDdl(engine, objects);
    const script = scriptText(engine, statements);
    expect(missing).toEqual(left);
    const reading = (await scriptMakers[engine]())(script).check();
    let found = reading.next();
    while (!found.done) {
        found = reading.next();
    }
    expect(found.value.errors.map(({ start, message }) => `${script.slice(start, start + 60)}: ${message}`)).toEqual([]);
});
