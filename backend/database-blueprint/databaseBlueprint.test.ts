/*
 * Round-trip tests on real databases: a source is written as a blueprint, a new database is built
 * from it, and both are compared by their files or by queries. The helpers write, build and
 * filesIn form that path, and they share one temporary folder, in which each test uses its own
 * subfolders. Further tests cover writing again into an existing folder, sequences that continue
 * after restored rows, and files written by hand whose objects depend on each other.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, sep } from "node:path";
import { expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { piecesOf } from "../../language/reader/index.ts";
import { onMysql } from "../../tools/databaseServers.ts";
import { ask, filled, folder, hasPostgresql, nameOf, original, serverOf, testedEngines, within } from "../../tools/filledDatabases.ts";
import { unzip } from "../../tools/unzip.ts";
import type { Target } from "../connections/savedConnection.ts";
import type { WrittenBlueprint } from "./databaseBlueprintTypes.ts";
import { buildBundle } from "./buildBundle.ts";
import { buildDatabase } from "./buildDatabase.ts";
import { openSchemaFetcher } from "../database-clone/schemaFetcher.ts";
import { removeObsolete, writeBundle } from "./writeBundle.ts";

async function write(source: Target, path: string): Promise<WrittenBlueprint> {
    const fetcher = await openSchemaFetcher(source);
    const { files, missing } = buildBundle(fetcher, () => true);
    const written = await writeBundle(files, path);
    // The session has to stay open until here, because buildBundle's files are generated, and
    // their rows queried, only while they are being consumed.
    await fetcher.session.close();
    return { ...written, missing };
}

/**
 * Keys are paths relative to the folder, with forward slashes on every platform, so they can be
 * compared with the paths in an archive.
 */
const filesIn = (path: string): Record<string, string> =>
    Object.fromEntries(
        readdirSync(path, { recursive: true, withFileTypes: true })
            .filter((entry) => entry.isFile())
            .map((entry) => join(entry.parentPath, entry.name))
            .map((file) => [file.slice(path.length + 1).replaceAll(sep, "/"), readFileSync(file, "utf8")]),
    );

/**
 * Progress is discarded and the signal never aborts. Steps that still fail after the rows end up
 * in the notes, so empty notes mean that every statement ran.
 */
const build = (engine: EngineId, bundle: string, name: string): Promise<{ notes: string[] }> =>
    buildDatabase({ bundle, copy: { server: serverOf(engine), name } }, () => Promise.resolve(), new AbortController().signal);

/**
 * Throws if the folder exists, so each name can be used only once per run.
 */
function newFolder(name: string): string {
    const path = join(folder, name);
    mkdirSync(path);
    return path;
}

test.each(testedEngines)(
    "a database created from a blueprint has the same blueprint, and its rows can be inserted twice: %s",
    async (engine) => {
        const { texts, exact } = filled[engine]!;
        const source = await original(engine, "drawn", texts);
        const first = newFolder(`${engine}_first`);
        expect(await write(source, join(first, "blueprint.json"))).toMatchObject({ missing: [], obsolete: [] });
        const files = filesIn(first);

        const name = nameOf(engine, "built");
        expect(await build(engine, join(first, "blueprint.json"), name)).toEqual({ notes: [] });
        const built = within(engine, name);
        const second = newFolder(`${engine}_second`);
        await write(built, join(second, "blueprint.json"));
        // This compares paths as well as texts, so it relies on buildBundle giving the same order
        // and the same statement breaks for equal schemas and rows.
        expect(filesIn(second)).toEqual(files);
        for (const question of exact) {
            expect(await ask(built, question), question).toEqual(await ask(source, question));
        }

        const archive = join(folder, `${engine}.zip`);
        await write(source, archive);
        expect(unzip(readFileSync(archive))).toEqual(files);

        // The file's name includes the schema on some engines. The length check also guards the
        // destructuring below, which needs exactly one match.
        const data = Object.entries(files).filter(([path]) => path.startsWith("data/customer") || path.startsWith("data/app.customer"));
        expect(data).toHaveLength(1);
        const [[, text]] = data as [[string, string]];
        const statements = piecesOf(text, engine).map(({ start, end }) => text.slice(start, end));
        // The rows are already there, so each statement runs twice more against existing keys. A
        // plain insert would fail or duplicate rows; the result must still equal the source.
        await ask(built, ...statements, ...statements);
        expect(await ask(built, exact[0]!)).toEqual(await ask(source, exact[0]!));
    },
);

test("unchanged files aren't touched, and files of dropped objects are only removed on request", async () => {
    const source = await original("sqlite", "changing", ["create table kept (id integer primary key)", "create table gone (id int)"]);
    const path = newFolder("changing");
    writeFileSync(join(path, "README.md"), "ours");
    await write(source, join(path, "blueprint.json"));
    // The first write made no data file for the empty table. This row makes data/kept.sql appear
    // in the second one.
    await ask(source, "drop table gone", "insert into kept values (1)");
    const { obsolete } = await write(source, join(path, "blueprint.json"));
    expect(obsolete).toEqual(["tables/gone.sql"]);
    // The last two paths were never reported as obsolete. README.md must survive, although the
    // request names it.
    await removeObsolete(join(path, "blueprint.json"), [...obsolete, "README.md", "../changing.db"]);
    expect(Object.keys(filesIn(path)).toSorted()).toEqual([
        ".gitattributes",
        "README.md",
        "blueprint.json",
        "data/kept.sql",
        "tables/kept.sql",
    ]);
    // A pattern containing a space would fail here, since \S+ must reach up to " -text".
    expect(readFileSync(join(path, ".gitattributes"), "utf8")).toMatch(/^(?:\S+ -text\n)+$/);
});

// Leaves out the engines without sequences: SQLite, and MySQL itself when the tests run on it.
test.each(testedEngines.filter((engine) => engine !== "sqlite" && !(engine === "mysql" && onMysql)))(
    "numbers that a column takes from a sequence continue after those of the rows: %s",
    async (engine) => {
        const next = engine === "pgsql" ? "nextval('bills')" : "(nextval(bills))";
        const take = "insert into bill (id) values (1), (2), (3)";
        const texts = [
            "create sequence bills start with 100",
            `create table bill (id int primary key, n bigint not null default ${next})`,
            take,
        ];
        const source = await original(engine, "numbered", texts);
        const path = newFolder(`${engine}_numbered`);
        await write(source, join(path, "blueprint.json"));
        expect((await build(engine, join(path, "blueprint.json"), "numbered_again")).notes).toEqual([]);
        const built = within(engine, "numbered_again");
        // The source's rows took 100, 101 and 102. They are restored with these explicit values,
        // which doesn't advance a sequence, so row 4 gets 103 only if the build also moves the
        // sequence on.
        expect(await ask(built, "insert into bill (id) values (4)", "select n from bill where id > 2 order by id")).toEqual([
            ["102"],
            ["103"],
        ]);
    },
);

test.runIf(hasPostgresql)(
    "files written by people run in the order that they need, even if the server doesn't have their locale",
    async () => {
        const path = newFolder("by_hand");
        const files = {
            "blueprint.json": '{ "format": 1, "engine": "pgsql", "options": { "collate": "xx_XX.UTF-8" } }',
            "tables/a.sql": `-- The first, which needs the others
            create table public.a (id int primary key default nextval('public.numbers'), b int constraint "to b" references public.b (id) on delete set null not null,
            c int check (c > 0) references public.c deferrable initially deferred, unique (b, c), foreign key (id) references public.a)`,
            "tables/b.sql":
                "create table public.b (id int primary key, a int references public.a match full on update no action, mood public.mood)",
            "tables/c.sql": "create table public.c (id int primary key)",
            "sequences/numbers.sql": "create sequence public.numbers start 5 owned by public.a.id",
            "types/mood.sql": "create type public.mood as enum ('good')",
            "views/of_a.sql": "create view public.of_a as select * from public.z_before",
            "views/z_before.sql":
                "create view public.z_before as select id from public.a; create view public.wrong as select nothing from public.a",
            "migrations/other.sql": "create table public.not_ours (id int)",
            "data/a.sql": "insert into public.a (b) values (1)",
            "data/b.sql": "insert into public.b values (1, 5, 'good')",
        };
        for (const [name, text] of Object.entries(files)) {
            mkdirSync(join(path, name, ".."), { recursive: true });
            writeFileSync(join(path, name), text);
        }
        // Notes about making the database come first, then the failed steps with their paths. Only
        // one statement of z_before.sql is listed, since each statement is a step of its own.
        expect((await build("pgsql", join(path, "blueprint.json"), "by_hand")).notes).toEqual([
            expect.stringContaining("locale xx_XX.UTF-8"),
            expect.stringMatching(/^views\/z_before\.sql: column "nothing" does not exist/),
        ]);
        const built = within("pgsql", "by_hand");
        // Scripts in a folder that isn't part of a blueprint must not run; to_regclass gives null
        // for a table that doesn't exist.
        expect(await ask(built, "select to_regclass('public.not_ours')")).toEqual([[null]]);
        const keys = "select conrelid::regclass::text, pg_get_constraintdef(oid) from pg_constraint where contype = 'f' order by 1, 2";
        // With this search path, PostgreSQL prints the names without their schema. It also omits
        // NO ACTION, which is the default. The first key shows that "set null not null" was
        // divided correctly between the foreign key and the column.
        expect(await ask(built, "set search_path = public", keys)).toEqual([
            ["a", "FOREIGN KEY (b) REFERENCES b(id) ON DELETE SET NULL"],
            ["a", "FOREIGN KEY (c) REFERENCES c(id) DEFERRABLE INITIALLY DEFERRED"],
            ["a", "FOREIGN KEY (id) REFERENCES a(id)"],
            ["b", "FOREIGN KEY (a) REFERENCES a(id) MATCH FULL"],
        ]);
        expect(await ask(built, "select pg_get_serial_sequence('public.a', 'id'), (select id from public.of_a)")).toEqual([
            ["public.numbers", "5"],
        ]);
    },
);
