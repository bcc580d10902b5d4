/*
 * Tests the SQL that the tree uses for rights, users and server state. For PostgreSQL and for
 * MySQL or MariaDB, statements run on a real server: rights are granted, written as a script,
 * taken away and restored by that script. For SQL Server and Oracle, the texts are only checked
 * for errors, without a session. The sessions come from one shared set of connections, and each
 * test that opens a session also closes it.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { databaseServer, onMysql } from "../../tools/databaseServers.ts";
import { openWatchedSessions, type WatchedSessions } from "../../tools/sessionTest.ts";
import { errorsIn } from "../../tools/sqlErrors.ts";
import { rightsLines, rightsQueries } from "./rightsScript.ts";
import { serverQueries } from "./serverQueries.ts";
import { serverStateLists, stateLists } from "./stateLists.ts";

/**
 * Awaited at the top level because the conditions and tables of the tests need the answers while
 * tests are being collected, before `beforeAll` runs.
 */
const [postgresql, mariadb] = [await databaseServer("postgresql"), await databaseServer("mariadb")];
const place = { host: "127.0.0.1", tls: "off" } as const;
let folder: string;
let watched: WatchedSessions;
beforeAll(() => {
    folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    watched = openWatchedSessions(folder, {
        pgsql: { ...place, engine: "pgsql", port: postgresql?.port, user: "postgres", database: "postgres" },
        mysql: { ...place, engine: "mysql", port: mariadb?.port, user: "root", database: "test" },
    });
});
afterAll(async () => {
    // The sessions have to end before their folder is deleted.
    await watched.end();
    rmSync(folder, { recursive: true });
});

// `count` is the number of lines after granting and `left` the number after taking the rights
// away. PostgreSQL's 8 are the membership, the database, the schema, two for the table because
// INSERT can be passed on, the columns, the sequence and the function. In MySQL and MariaDB, one
// line remains, since SHOW GRANTS still reports USAGE for an account without rights.
test.each([
    {
        engine: "pgsql" as const,
        isThere: postgresql,
        name: "it's a role",
        given: [
            `create role "it's a role"`,
            `create role "Group"`,
            `create schema "Odd schema"`,
            `create table "Odd schema"."A table"(id serial)`,
            `create table "Odd schema"."Another"(id int, secret int)`,
            `create function "Odd schema".twice(int, text) returns int language sql as 'select 2 * $1'`,
            `grant "Group" to "it's a role"`,
            `grant usage, create on schema "Odd schema" to "it's a role"`,
            `grant select, update on "Odd schema"."A table" to "it's a role"`,
            `grant insert on "Odd schema"."A table" to "it's a role" with grant option`,
            `grant usage on sequence "Odd schema"."A table_id_seq" to "it's a role"`,
            `grant execute on function "Odd schema".twice to "it's a role"`,
            `grant select (id), update (id) on "Odd schema"."Another" to "it's a role"`,
            `grant connect on database postgres to "it's a role"`,
        ],
        taken: [`drop owned by "it's a role"`, `revoke "Group" from "it's a role"`],
        count: 8,
        left: 0,
    },
    {
        engine: "mysql" as const,
        isThere: mariadb,
        name: "'it's one'@'localhost'",
        given: [
            "create user `it's one`@localhost identified by 'secret'",
            "grant process on *.* to `it's one`@localhost",
            "grant select, insert on test.* to `it's one`@localhost with grant option",
        ],
        taken: ["revoke all privileges, grant option from `it's one`@localhost"],
        count: 2,
        left: 1,
    },
    {
        engine: "mysql" as const,
        isThere: mariadb,
        name: "'month's end'",
        given: ["create role `month's end`", "grant select on test.* to `month's end`"],
        taken: ["revoke all privileges, grant option from `month's end`"],
        count: 2,
        left: 1,
    },
])(
    "$engine: running the script of a login's rights grants the same rights again",
    async ({ engine, isThere, name, given, taken, count, left }) => {
        // Without the server, the case passes without having checked anything.
        if (!isThere) {
            return;
        }
        const session = await watched.open(engine);
        // Sorted because the queries promise no order, and the lists are compared as a whole
        // later.
        const rights = async (): Promise<string[]> => rightsLines(await session.rows(rightsQueries[engine]!(name))).toSorted();
        for (const statement of given) {
            await session.query(statement);
        }
        const before = await rights();
        expect(before.join("\n")).not.toContain("IDENTIFIED");
        // The second argument is the message on failure, so a wrong count shows the lines
        // themselves.
        expect(before, before.join("\n")).toHaveLength(count);
        for (const statement of taken) {
            await session.query(statement);
        }
        // Makes sure that the rights are really gone; otherwise the last comparison would hold
        // even if the script did nothing.
        expect(await rights()).toHaveLength(left);
        for (const line of before) {
            await session.query(line);
        }
        expect(await rights()).toEqual(before);
        await session.close();
    },
);

test.runIf(mariadb)("the roles of MySQL and MariaDB are among their users", async () => {
    const session = await watched.open("mysql");
    await session.query("create role clerks");
    // The first query needs MariaDB's column for roles, so MySQL is tested with the second one.
    const query = [serverQueries.users.mysql!].flat()[onMysql ? 1 : 0]!;
    // Other users may exist too, so only these rows are required. MySQL lists a role like a user,
    // with the host % and no kind.
    expect(await session.rows(query)).toEqual(
        expect.arrayContaining([onMysql ? ["", "", "'clerks'@'%'"] : ["role", "", "'clerks'"], ["", "", "'root'@'localhost'"]]),
    );
    await session.close();
});

test.each(["mssql", "oracle"] as const)("the tree's queries for %s are valid SQL", async (engine) => {
    // SQL Server has no lists about the whole server, hence the empty fallback.
    const queries = [...stateLists[engine]!, ...(serverStateLists[engine] ?? [])].flatMap((list) => list.queries);
    // The name x goes only into the parameters, so the checked text is the same for any name.
    expect(await errorsIn(engine, [...queries, rightsQueries[engine]!("x").text].map((text) => `${text};`).join("\n"))).toEqual([]);
});
