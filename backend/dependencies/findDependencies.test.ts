/*
 * Runs the dependency search against live PostgreSQL and MariaDB servers, and once against
 * hand-made SQL Server objects. Each engine that has a server creates the same small schema plus
 * some objects of its own, reads the structure back through its schema reader, and compares the
 * reasons found with a fixed list. The statements run in order in one session, since later ones
 * need the objects and the search path set by earlier ones.
 */
import { afterAll, expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import type { SavedConnection } from "../connections/savedConnection.ts";
import { askSession } from "../metaInfo/askSession.ts";
import { describe, type SchemaObject } from "../metaInfo/schemaModel.ts";
import { schemaReaders } from "../metaInfo/schemaReaders.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import { findDependencies } from "./findDependencies.ts";

/**
 * Either server may be missing. Its engine then gets no entry in `engines`, and so no test.
 */
const [postgresql, mariadb] = await Promise.all([databaseServer("postgresql"), databaseServer("mariadb")]);

/**
 * The two tables refer to each other, so the second key can only be added once both exist. This
 * also checks that a cycle does no harm.
 */
const shared = [
    "create table customer (id int primary key, latest int)",
    "create table invoice (id int primary key, customer int, constraint of_customer foreign key (customer) references customer (id))",
    "alter table customer add constraint latest_one foreign key (latest) references invoice (id)",
    "create view open_ones as select id from invoice",
    "create view balance as select o.id from open_ones o join customer c on c.id = o.id",
];
/**
 * Each line reads as "object > needed object: reason". There is one line for each pair:
 * `month_end` both changes `invoice` and reads `balance`, which are two pairs.
 */
const expected = [
    "balance > customer: Reads",
    "balance > open_ones: Reads",
    "customer > invoice: Key latest_one",
    "invoice > customer: Key of_customer",
    "month_end > balance: Reads",
    "month_end > invoice: Changes",
    "open_ones > invoice: Reads",
    "touch > invoice: Follows the changes of",
];

const engines: Partial<Record<SavedConnection["engine"], { connection: Partial<SavedConnection>; statements: string[]; more: string[] }>> =
    {
        ...(postgresql && {
            pgsql: {
                connection: { port: postgresql.port, user: "postgres", database: "postgres" },
                statements: [
                    "create schema needs",
                    "set search_path to needs",
                    ...shared,
                    "create sequence numbers; alter table invoice add number int default nextval('numbers')",
                    "create procedure month_end() language plpgsql as $$ begin update invoice set id = id where id in (select id from balance); end $$",
                    "create function touched() returns trigger language plpgsql as $$ begin return new; end $$",
                    "create trigger touch after insert on invoice for each row execute function touched()",
                    "create trigger acts instead of insert on open_ones for each row execute function touched()",
                    "create type mood as enum ('good'); create schema others; create type others.mood as enum ('bad')",
                    "create table day (felt others.mood, shown mood)",
                ],
                more: [
                    "acts > open_ones: Follows the changes of",
                    "acts > touched: Calls",
                    "day > mood: Type of shown",
                    "invoice > numbers: Default of number",
                    "touch > touched: Calls",
                ],
            },
        }),
        ...(mariadb && {
            mysql: {
                connection: { port: mariadb.port, user: "root", database: "needs" },
                statements: [
                    "drop database if exists needs",
                    "create database needs",
                    "use needs",
                    ...shared,
                    "create procedure month_end() begin update invoice set id = id where id in (select id from balance); end",
                    "create trigger touch after insert on invoice for each row set @a = 1",
                ],
                more: [],
            },
        }),
    };

/**
 * A given `database` replaces the one in the connection, because it is spread last.
 */
const open = async ([engine, { connection }]: [string, { connection: Partial<SavedConnection> }], database?: string) => {
    const target = {
        id: "n",
        name: "n",
        engine,
        host: "127.0.0.1",
        tls: "off",
        ...connection,
        ...(database !== undefined && { database }),
    };
    return openEngineSession({ connection: target as SavedConnection, secrets: {} }, () => {});
};

afterAll(async () => {
    // The statements for MariaDB begin by dropping their own database, so only PostgreSQL has a
    // step here.
    if (engines.pgsql) {
        const session = await open(["pgsql", engines.pgsql]);
        await askSession(session)({ text: "drop schema needs cascade" });
        await session.close();
    }
});

test.each(Object.entries(engines))("%s: dependencies and their reasons", async (engine, { connection, statements, more }) => {
    // MariaDB connects to its system database first, because `needs` may not exist until the
    // statements have created it.
    const session = await open([engine, { connection }], engine === "mysql" ? "mysql" : undefined);
    const ask = askSession(session);
    for (const text of statements) {
        await ask({ text });
    }
    const { objects } = await schemaReaders[engine as SavedConnection["engine"]](ask);
    await session.close();
    // In PostgreSQL, this leaves out `others.mood`, so that `mood` can only mean the type in
    // `needs`.
    const own = objects.filter(({ schema }) => schema === "needs" || engine === "mysql");
    // The positions in the result count within `own`, not within `objects`, so the names must be
    // looked up there.
    const found = findDependencies(engine as SavedConnection["engine"], own).map(
        ({ from, to, because }) => `${own[from]!.name} > ${own[to]!.name}: ${because}`,
    );
    // Dependencies come in the order of the objects, which the servers decide, so both sides are
    // sorted. Missing, extra and repeated lines all fail.
    expect(found.toSorted()).toEqual([...expected, ...more].toSorted());
});

const procedure = (name: string, definition: string): SchemaObject => ({
    ...describe("procedure", "dbo", name),
    parameters: [],
    returns: "",
    definition,
});

// The database is given as "shop" but written as `Shop`, so this also checks that case doesn't
// matter.
test("a procedure of SQL Server may name its own database, and others aren't searched", () => {
    const table: SchemaObject = { ...describe("table", "dbo", "Orders"), columns: [], indexes: [], foreignKeys: [], checks: [] };
    const texts = ["DELETE FROM [Shop].[dbo].[Orders]", "DELETE FROM Shop..Orders", "DELETE FROM Archive.dbo.Orders"];
    const objects = [table, ...texts.map((text, at) => procedure(`P${at}`, text))];
    // The table is at position 0 and the procedures are at 1 to 3. The first two name `Orders` in
    // their own database, the second with an empty schema that stands for `dbo`. The third names
    // `Archive`, so position 3 has no dependency.
    expect(findDependencies("mssql", objects, "shop")).toEqual([1, 2].map((from) => ({ from, to: 0, because: "Changes", namesIt: true })));
});
