/*
 * Checks the schema reader against a live server, and in a last test against made-up catalog rows
 * that need no server. A script fills the database `structures` through one session, the schema is
 * read once, and most tests then compare parts of that result. The tests of the server share the
 * session and with it its default database, so a test that switches to another database has to
 * switch back. Where MySQL and MariaDB report the same structure differently, `onMysql` picks the
 * expected value.
 */
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { answerCatalog } from "../../tools/catalogAnswers.ts";
import { databaseServer, onMysql } from "../../tools/databaseServers.ts";
import { askCatalog, type AskRows } from "../catalogQuery.ts";
import { mysqlQueries, mysqlTableIndexesSql } from "../mysqlQueries.ts";
import { openMysqlSession } from "../query-engine-adapters/mysqlSession.ts";
import type { EngineSession } from "../sessions/engineSession.ts";
import { askSession } from "./askSession.ts";
import { readCurrentText } from "./currentText.ts";
import { readMysqlSchema } from "./mysqlSchemaReader.ts";
import type { DatabaseSchema } from "./schemaModel.ts";
import { readTable, readTables } from "./tableReader.ts";

/**
 * Awaited at the top level because `describe.runIf` needs the answer while the tests are
 * collected, before a hook could run. Without a server, the hooks and tests of the group don't
 * run, so `server!` is never reached there.
 */
const server = await databaseServer("mariadb");

/**
 * Each line is one statement, since `beforeAll` splits the text at line breaks. That's why the
 * bodies with semicolons stay on one line, and why the comment of `Größe` has an escaped `\n` that
 * only the server turns into a line break. The order matters, too: `orders` refers to `Größe`, and
 * the trigger `first` is created after `second` but has to run before it. The first two lines must
 * remain the creation and the choice of the database, because the statements for MariaDB are
 * inserted right after them.
 */
const script = `
create database structures
use structures
create table \`Größe\` (id int unsigned auto_increment primary key, e enum('a','it''s') default 'it''s', c varchar(30) character set latin2 unique comment 'it''s here') comment 'two\\nlines'
create table orders (id bigint not null default ${onMysql ? "(uuid_short())" : "nextval(free)"} primary key, customer int unsigned, amount decimal(12,2) check (amount < 100), made datetime(6) default current_timestamp(6) on update current_timestamp(6), bin varbinary(5) default x'00ff27', double_amount int generated always as (amount * 2) stored, hidden int default 5 invisible, txt text, check (id > 0), constraint named check (txt <> 'it''s'), key pre (txt(20), amount desc), foreign key (customer) references \`Größe\` (id) on delete cascade) row_format=compressed
create table parts (id int, day date not null, primary key (id, day)) partition by hash (id) partitions 4
create function tax(amount decimal(10,2), rate int) returns decimal(10,2) deterministic no sql comment 'it''s' return amount * 0.2 + length('a\\'b')
create procedure p(in a int, inout c varchar(10)) begin set c = 'it''s'; end
create procedure own() begin /* it's structures.a */ insert into structures.parts (id) select structures.id from structures.orders structures; select 'structures.b'; end
create trigger second before insert on orders for each row set new.amount = 1
create trigger first before insert on orders for each row precedes second set new.txt = 'what follows second precedes it'
create event nightly on schedule every 1 day disable do delete from parts
create view z_first as select id, tax(amount, 1) as tax, 'it''s \`parts\`' as lit from orders
create view a_second as select * from z_first`;

/** What MySQL doesn't have, or refuses. */
const ofMariadb = [
    "create sequence free start with 100 increment by -5 minvalue -1000 maxvalue 100 cache 7 cycle",
    "create table renamed (a int check (a > 0), b int)",
    "alter table renamed rename column a to c, rename column b to a",
];

/** How the server writes an expression. */
const written = (text: string): string => (onMysql ? `(${text.replace("'", "_utf8mb4'")})` : text);

describe.runIf(server)("the structure of a MySQL database", () => {
    let session: EngineSession;
    let ask: AskRows;
    // Read once, before the tests. Objects that a test creates or drops later don't change it.
    let schema: DatabaseSchema;
    const find = (kind: string, name: string) => schema.objects.find((object) => object.kind === kind && object.name === name);

    beforeAll(async () => {
        const connection = {
            id: "m",
            engine: "mysql",
            name: "m",
            host: "127.0.0.1",
            port: server!.port,
            user: "root",
            tls: "off",
        } as const;
        session = await openMysqlSession({ connection, secrets: {} }, () => {});
        ask = askSession(session);
        // Without `trim`, the line break after the opening backtick would make the first statement
        // empty, and the other statements would move by one place.
        const [first, second, ...others] = script.trim().split("\n");
        // The sequence `free` has to exist before `orders`, whose default on MariaDB is
        // `nextval(free)`. So these statements can't go to the end.
        for (const text of [first!, second!, ...(onMysql ? [] : ofMariadb), ...others]) {
            await ask({ text });
        }
        // This also sets the session's lock timeout to 5 seconds, which stays in force for the
        // tests that follow.
        schema = await readMysqlSchema(ask);
    });
    afterAll(() => session.close());

    test("the current text of an object can run again, and keeps its definer", async () => {
        await ask({ text: "create user owner" });
        for (const [kind, name, text] of [
            ["function", "f", "function f() returns int deterministic return 1"],
            ["procedure", "q", "procedure q() begin select 1; end"],
            ["trigger", "t", "trigger t before delete on parts for each row set @a = 1"],
            ["view", "v", "view v as select 1 as one"],
            ["event", "e", "event e on schedule every 1 day disable do select 1"],
        ] as const) {
            await ask({ text: `create definer = owner ${text}` });
            const own = await readCurrentText("mysql", ask, { kind, schema: "", name, signature: "" }, session.server);
            // `readMysqlSchema` takes the definer out of the text and keeps it as an option,
            // because the account may not exist on another server. The current text is for the
            // same server, so it has to keep it. An account created without a host gets `%`.
            expect(own).toContain("DEFINER=`owner`@`%`");
            if (onMysql && own!.includes("DROP")) {
                // MySQL can't replace these. The text has the DROP as a comment.
                await ask({ text: `drop ${kind} ${name}` });
            }
            // Unless the object was just dropped, it still exists here, so the text has to replace
            // it by itself.
            await ask({ text: own! });
            // Reading the text again must give exactly the same text, so running it has changed
            // nothing, not even the definer.
            expect(await readCurrentText("mysql", ask, { kind, schema: "", name, signature: "" }, session.server)).toBe(own);
            await ask({ text: `drop ${kind} ${name}` });
        }
    });

    // In `renamed`, `a` became `c` and then `b` became `a`. The catalog still lists the check
    // under `a`, which is again the name of a column, so a missing name alone wouldn't reveal the
    // change. `columnChecks` notices that the expression `c` > 0 doesn't contain `a`, and takes
    // the column from the line of the table's own text that ends with this check.
    test.skipIf(onMysql)("a column's own check follows its name", () => {
        expect(find("table", "renamed")).toMatchObject({
            columns: [
                { name: "c", options: { check: "`c` > 0" } },
                { name: "a", options: {} },
            ],
        });
    });

    test("routines don't name their own database, so that a copy doesn't change the original", async () => {
        // In this procedure, `structures` is also the alias of `orders`. So `structures.id` is a
        // column and keeps its prefix, while `structures.parts` and `structures.orders` lose
        // theirs. The comment and the string have to stay as they are.
        expect(find("procedure", "own")).toMatchObject({
            definition: expect.stringContaining(
                "begin /* it's structures.a */ insert into parts (id) select structures.id from orders structures; select 'structures.b'; end",
            ),
        });

        // A table with the database's name has a column with another table's name.
        for (const text of [
            "create database item",
            "use item",
            "create table item (id int, other int)",
            "create table other (id int)",
            "create function f(a int) returns int deterministic return a",
            "create procedure p() begin insert Item.other select item.other from item.item, item . other where trim('0' from item.other) > 1; end",
            "create procedure q() delete from item.other where exists (select 1 from archive.other where archive.other.id = item.other.id)",
            "create view v as select item.f(item.id), trim(leading '0' from item.other) from item.item join item.other o",
        ]) {
            await ask({ text });
        }
        // The statements above include `use item`, so this reads the database `item` and not
        // `structures`.
        const { objects } = await readMysqlSchema(ask);
        // Here the database has the name of a trigger's `OLD` row. With `ANSI_QUOTES`, the double
        // quotes in the trigger enclose names, so `"old"."a"` becomes `"a"`, but `OLD.id` and
        // `old.name` are columns of the row. `item.old` belongs to another database, and the dot
        // in `2024.5` belongs to a number. The mode is reset afterwards, since the session is
        // shared.
        for (const text of [
            "create database old",
            "use old",
            "create table a (id int, name int)",
            "set sql_mode = 'ANSI_QUOTES'",
            'create trigger t after update on a for each row insert into "old"."a" select OLD.id, old.name from item.old where item.old.id > 2024.5',
            "set sql_mode = default",
        ]) {
            await ask({ text });
        }
        const { objects: others } = await readMysqlSchema(ask);
        // The later tests read from the session's default database and expect `structures` there.
        await ask({ text: "use structures" });
        // The table `a` comes first and its trigger second, because the reader adds relations
        // before triggers.
        expect(others[1]).toMatchObject({
            definition: expect.stringMatching(/ insert into "a" select OLD.id, old.name from item.old where item.old.id > 2024.5$/),
        });
        // The list must match in length and order: relations first, then routines. `item.other` is
        // a table after `insert`, `join` or `delete from`, but a column after `select` and after
        // the `from` inside `trim`, so only the former loses its prefix. `Item.other` and `item .
        // other` show that neither case nor spaces matter. `archive.other` is in another database
        // and stays.
        expect(objects).toMatchObject([
            { name: "item" },
            { name: "other" },
            {
                name: "v",
                definition: expect.stringMatching(/ `f`\(`item`\.`id`\).* from `item`\.`other`\).* from \(`item` join `other` `o`\)$/),
            },
            { name: "f" },
            {
                name: "p",
                definition: expect.stringContaining("insert other select item.other from item, other where trim('0' from item.other) > 1;"),
            },
            {
                name: "q",
                definition: expect.stringMatching(/delete from other where .* archive.other where archive.other.id = item.other.id\)$/),
            },
        ]);
    });

    test("tables with columns, keys and indexes", () => {
        // Arrays must have the same length, while objects may have more properties than listed.
        // MariaDB stores the check of `amount` with its column, so two table checks remain; MySQL
        // reports all three with the table, and the reader sorts them by name. The index
        // `customer` isn't in the script: the server creates it for the foreign key. `onUpdate` is
        // empty because `actionOf` treats `RESTRICT` and `NO ACTION` as the default. The default
        // of `bin` begins with byte 0, where the text in MySQL's catalog ends, so there its digits
        // come from the table's own text.
        expect(find("table", "orders")).toMatchObject({
            options: { row_format: "COMPRESSED" },
            columns: [
                {
                    name: "id",
                    type: onMysql ? "bigint" : "bigint(20)",
                    nullable: false,
                    value: { from: "default", expression: onMysql ? "uuid_short()" : "nextval(`free`)" },
                },
                { name: "customer", type: onMysql ? "int unsigned" : "int(10) unsigned", nullable: true, value: { from: "nothing" } },
                { name: "amount", options: onMysql ? {} : { check: "`amount` < 100" } },
                {
                    name: "made",
                    value: { from: "default", expression: expect.stringMatching(/^current_timestamp\(6\)$/i) },
                    options: { "on update": "current_timestamp(6)" },
                },
                { name: "bin", value: { from: "default", expression: "x'00FF27'" } },
                { name: "double_amount", value: { from: "expression", expression: written("`amount` * 2"), stored: true } },
                { name: "hidden", options: { invisible: "" } },
                { name: "txt" },
            ],
            indexes: [
                { name: "customer", role: "index" },
                {
                    name: "pre",
                    named: true,
                    parts: [
                        { column: "txt", options: { length: "20" } },
                        { column: "amount", descending: true },
                    ],
                },
                { role: "primary key" },
            ],
            foreignKeys: [{ columns: ["customer"], targetTable: "Größe", targetColumns: ["id"], onDelete: "cascade", onUpdate: "" }],
            checks: onMysql
                ? [
                      { name: "named", expression: written("`txt` <> 'it\\'s'") },
                      { expression: "(`amount` < 100)" },
                      { expression: "(`id` > 0)" },
                  ]
                : [{ expression: "`id` > 0" }, { name: "named", named: true, expression: "`txt` <> 'it\\'s'" }],
        });
        // MySQL's catalog has the enum's default as the plain value it's, which `defaultOf` has to
        // quote, while MariaDB already writes an expression. Both must end as `'it''s'`. The
        // character set is only kept because the column's collation differs from that of its
        // table.
        expect(find("table", "Größe")).toMatchObject({
            comment: "two\nlines",
            columns: [
                { value: { from: "identity" } },
                { type: "enum('a','it''s')", value: { from: "default", expression: "'it''s'" } },
                { comment: "it's here", options: { "character set": "latin2" } },
            ],
        });
        // An ordinary table gets no `definition`. `addRelations` asks for the text of this one
        // because its options in the catalog contain "partitioned".
        expect(find("table", "parts")).toMatchObject({ options: { definition: expect.stringContaining("PARTITION BY HASH") } });
    });

    test("all other objects, with their needs", () => {
        if (!onMysql) {
            expect(find("sequence", "free")).toMatchObject({ options: { definition: expect.stringContaining("increment by -5") } });
        }
        // The catalog lists the return type as the parameter with position 0. It has to end in
        // `returns` and not as a third entry of `parameters`.
        expect(find("function", "tax")).toMatchObject({
            comment: "it's",
            returns: "decimal(10,2)",
            parameters: [{ name: "amount", type: "decimal(10,2)", mode: "in" }, { name: "rate" }],
            definition: expect.stringContaining("length('a\\'b')"),
        });
        expect(find("procedure", "p")).toMatchObject({ parameters: [{ name: "a" }, { name: "c", mode: "inout" }] });
        // This is the order in which the triggers run, not the one in which they were created.
        // Since the list carries the order, the definitions can do without `precedes`.
        expect(schema.objects.filter(({ kind }) => kind === "trigger").map(({ name }) => name)).toEqual(["first", "second"]);
        // Only the clause in the trigger's head is removed. The string in the body contains the
        // same words and must survive.
        expect(find("trigger", "first")).toMatchObject({
            definition: expect.stringMatching(/for each row set new.txt = 'what follows second precedes it'$/i),
        });
        // The name follows `CREATE EVENT` directly, so the definer that the server writes between
        // them has been removed.
        expect(find("event", "nightly")).toMatchObject({ definition: expect.stringContaining("CREATE EVENT `nightly`") });
        // The needs may contain more than this one: the view's column `tax` has the name of a
        // function, and `addNeeds` can't tell them apart.
        expect(find("view", "a_second")).toMatchObject({
            columns: [{ name: "id" }, { name: "tax" }, { name: "lit" }],
            needs: expect.arrayContaining(['["view","","z_first",""]']),
        });
        // The view's text also has `parts` in backticks, but inside a string. `addNeeds` empties
        // strings before it looks for names, so the table isn't a need. The list is sorted, so the
        // function comes before the table.
        expect(find("view", "z_first")!.needs).toEqual(['["function","","tax",""]', '["table","","orders",""]']);
    });

    test("tables that are read alone, or together without other objects, are the same", async () => {
        const tables = schema.objects.filter(({ kind }) => kind === "table");
        const together = await readTables("mysql", ask, tables);
        for (const [at, table] of tables.entries()) {
            // The needs are taken from the complete read, so they don't take part in the
            // comparison. Everything else has to be equal, not just contained.
            expect({ ...(await readTable("mysql", ask, table)), needs: table.needs }).toEqual(table);
            expect({ ...together[at], needs: table.needs }).toEqual(table);
        }
    });

    test("names alone, the indexes of one table, and the view of a login with few rights", async () => {
        expect(await askCatalog(ask, mysqlQueries.names)).toContainEqual({ kind: "BASE TABLE", schema: "", name: "orders" });
        expect((await askCatalog(ask, mysqlQueries.databases)).map(({ name }) => name)).toContain("structures");
        const indexes = await ask({ text: mysqlTableIndexesSql, parameters: ["orders"] });
        // The rows come in the order of the index names, with the columns of each index joined to
        // one text. The prefix length of `txt` and the descending order of `amount` don't appear
        // in it.
        expect(indexes.map(([name, , , columns]) => [name, columns])).toEqual([
            ["customer", "customer"],
            ["pre", "txt, amount"],
            ["PRIMARY", "id"],
        ]);
        await ask({ text: "create user few@localhost identified by 'few'" });
        // `SELECT` alone doesn't include the right to see the view's text, which is `SHOW VIEW`.
        await ask({ text: "grant select on structures.z_first to few@localhost" });
        const connection = {
            id: "f",
            engine: "mysql",
            name: "f",
            host: "127.0.0.1",
            port: server!.port,
            user: "few",
            database: "structures",
            tls: "off",
        } as const;
        const few = await openMysqlSession({ connection, secrets: { password: "few" } }, () => {});
        const { objects } = await readMysqlSchema(askSession(few));
        // The server refuses `show create view`, and `created` turns that refusal into an empty
        // text instead of failing the whole read. The login has no rights to other objects, so the
        // view is the only entry.
        expect(objects).toMatchObject([{ kind: "view", name: "z_first", definition: "" }]);
        await few.close();
    });
});

// These rows follow MySQL's documentation and reports of its users. MariaDB writes them differently.
test("MySQL's own way of writing expressions", async () => {
    // The version doesn't contain "mariadb", so the reader takes its MySQL branches. In `whole`,
    // the catalog's text is `_utf8mb4\'it\\\'s GrÃ¶Ã\x9fe\'`: `fromBytes` first joins the bytes to
    // "Größe", then one level of backslashes goes, which leaves `_utf8mb4'it\'s Größe'`. The
    // default of `name` isn't marked as generated, so it's a plain value that still needs its
    // quotes.
    const answer = answerCatalog(mysqlQueries, {
        database: "shop | 8.0.36 | utf8mb4_0900_ai_ci",
        tables: "people | BASE TABLE | InnoDB | utf8mb4_0900_ai_ci | |",
        columns: [
            "people | name | varchar(20) | 1 | it's | YES | | | | utf8mb4_0900_ai_ci | utf8mb4 | varchar",
            "people | whole | varchar(50) | 0 | | YES | STORED GENERATED | concat(`name`,_utf8mb4\\'it\\\\\\'s GrÃ¶Ã\x9fe\\') | | utf8mb4_0900_ai_ci | utf8mb4 | varchar",
            "people | code | varchar(9) | 1 | concat(_utf8mb4\\'a\\',1) | YES | DEFAULT_GENERATED | | | utf8mb4_0900_ai_ci | utf8mb4 | varchar",
            "people | user | varbinary(255) | 1 | | NO | | | | | | varbinary",
            "people | mark | varbinary(9) | 1 | 0x6162 | NO | | | | | | varbinary",
            "people | place | point | 0 | | NO | | | | | | point | 4326",
        ].join("\n"),
        indexes: "people | by_name | name | 1 | A | | BTREE | | YES |\npeople | words | whole | 1 | | | FULLTEXT | | NO |",
        checks: "people | people_chk_1 | (`name` <> _utf8mb4\\'x\\') | Not enforced",
    });
    // The parser is inside a version comment, where `addIndexSettings` has to find it. The text
    // has no line for the column `mark`, so `mysqlBinaryDefault` falls back to the catalog's
    // 0x6162.
    const created = "CREATE TABLE `people` (\n  FULLTEXT KEY `words` (`whole`) /*!50100 WITH PARSER `ngram` */ \n) ENGINE=InnoDB";
    // The text has to equal what `showCreate` builds, and the definition is the second cell, as
    // `textColumns` says for tables. This function has no `each`, so `readTexts` stores nothing
    // and `created` asks for the text itself.
    const { objects } = await readMysqlSchema(async (statement) =>
        statement.text === "show create table `people`" ? [["people", created]] : answer(statement),
    );
    expect(objects).toMatchObject([
        {
            columns: [
                { value: { expression: "'it''s'" } },
                { value: { expression: "concat(`name`,_utf8mb4'it\\'s Größe')" } },
                { value: { expression: "concat(_utf8mb4'a',1)" } },
                { value: { expression: "x''" } },
                { value: { expression: "x'6162'" } },
                { options: { srid: "4326" } },
            ],
            indexes: [{ options: { invisible: "" } }, { options: { "with parser": "ngram" } }],
            checks: [{ expression: "(`name` <> _utf8mb4'x')", options: { "not enforced": "" } }],
        },
    ]);
});
