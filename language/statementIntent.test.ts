/*
 * Runs intentOf on sample texts and checks one part of its answer at a time: whether `query` is
 * set, the count statement, the statements to send, the problem, and the changed tables. No server
 * takes part, because the answer comes from the text and the engine's name alone. The samples
 * share no state, so a row can be added to a table without touching the others. A new row belongs
 * in the table whose check reads the part of the answer that it is about.
 */
import { expect, test } from "vitest";
import type { EngineId } from "./engines.ts";
import { intentOf } from "./statementIntent.ts";

/**
 * Many rows hold a word that would rule out a query elsewhere, but here it is a string, a quoted
 * name, a column or a function. The SQL Server and Oracle rows must also pass the grammar. For
 * this, knownText first rewrites what the grammar doesn't know: `{d '2026-01-01'}` becomes `{d
 * ''}` and then `''`. The path shop.dbo.orders has three parts, the most that still counts as the
 * same server.
 */
const queries: [EngineId, string][] = [
    ["pgsql", "select * from orders where note = 'delete from it'"],
    ["pgsql", "with recent as (select * from orders) select count(*) from recent;"],
    ["pgsql", "/* why */ explain select 1"],
    ["pgsql", "explain (analyze, buffers) select 1"],
    ["mysql", "analyze format = json select 1"],
    ["pgsql", "table orders"],
    ["pgsql", 'select begin, "end" from meetings'],
    ["pgsql", "select procedure, execute from treatments merge"],
    ["mssql", "select o.n from orders o inner merge join items i on i.n = o.n"],
    ["pgsql", "select pg_size_pretty(pg_total_relation_size('orders')) from pg_stat_activity"],
    ["mysql", "select `update` from orders"],
    ["mysql", "show create table orders"],
    ["mysql", "show create procedure ship"],
    ["pgsql", "select pg_wal_lsn_diff(pg_last_wal_receive_lsn(), pg_last_wal_replay_lsn())"],
    ["mssql", ";with x as (select 1 as a) select * from x order by a;"],
    ["oracle", "select * from orders fetch first 3 rows only"],
    ["oracle", "select dbms_metadata.get_ddl('TABLE', 'ORDERS'), dbms_lob.substr(note, 100) from orders"],
    ["mssql", "select 1.5, o.n from shop.dbo.orders o"],
    ["mssql", "declare @day date = '2026-12-31', @n int; set @n = 5 select * from orders where day = @day;"],
    ["mssql", "select * from orders for system_time as of '2026-12-31' o where o.note is distinct from N'x' and o.day > {d '2026-01-01'}"],
    ["mssql", "select first_value(n) ignore nulls over (order by day) from orders tablesample (10 percent)"],
    ["mssql", "select geography::Point(1, 2, 4326).STDistance(place) / 1000 from shops"],
    ["sqlite", "select * from orders"],
    ["sqlite", "pragma table_info(orders)"],
];

/** Only the server knows what a call does. */
const others: [EngineId, string][] = [
    ["pgsql", "select 1; delete from orders"],
    ["pgsql", "with gone as (delete from orders returning *) select * from gone"],
    ["pgsql", "select * into copy from orders"],
    ["pgsql", "explain analyze delete from orders"],
    ["pgsql", "explain analyze execute cleaning"],
    ["pgsql", "with a as (merge into orders using paid on true when matched then do nothing returning 1) select * from a"],
    ["mysql", "analyze table orders"],
    ["pgsql", "select * from orders for update"],
    ["pgsql", "do $$ begin delete from orders; end $$"],
    ["pgsql", "copy orders to '/tmp/x'"],
    ["pgsql", 'select U&"pg_terminate\\005fbackend"(1)'],
    ["mysql", "select next value for numbers"],
    ["mysql", "select * from orders lock in share mode"],
    ["mysql", "select * from orders into outfile '/tmp/x'"],
    ["mysql", "select 1 /*!50000 into outfile '/tmp/x' */"],
    ["mysql", "select 1;\ndrop table orders"],
    ["mssql", "select * into #copy from orders"],
    ["mssql", "select * from orders\ndelete from orders"],
    ["mssql", "select * from openquery(far, 'delete from orders')"],
    ["mssql", "select 1\nGO 5"],
    ["mssql", "select * from far.shop.dbo.orders"],
    ["mssql", "select * from [far]...orders"],
    ["mssql", "select * from far.shop..orders"],
    ["mssql", "select 1. into copy from orders"],
    ["oracle", "select 1into n from dual"],
    ["mssql", "select * from sys.dm_os_file_exists('\\\\far\\x')"],
    ["mssql", "select next value for numbers"],
    ["mssql", "select * from orders with (tablockx)"],
    ["mssql", "select 1 from orders shutdown"],
    ["mssql", "declare @n int = 5; kill @n; select 1"],
    ["mssql", "declare @n int; select 1; commit"],
    ["mssql", "declare @n int; set rowcount 5; select 1"],
    ["mssql", "declare @n int; exec clean"],
    ["mssql", "declare orders cursor for select 1"],
    ["mssql", "select 1 from orders for system_time all shutdown"],
    ["mssql", "select ' for system_time as of ' shutdown select ' tablesample (1)'"],
    ["oracle", "select * from orders for update"],
    ["oracle", "select * from orders@far"],
    ["oracle", "select numbers.nextval from dual"],
    ["oracle", "with function f return number is begin commit; return 1; end; select f from dual"],
    ["oracle", "begin delete from orders; end;"],
    ["sqlite", "delete from orders returning *"],
    ["sqlite", "begin immediate"],
    ["sqlite", "create table copy (n int)"],
    ["sqlite", ""],
];

// For PostgreSQL, MySQL and SQLite the words alone decide, since doubtAbout returns early for
// engines without an entry in `parsed`.
test.each(queries)("%s may read: %s", async (engine, text) => expect((await intentOf(text, engine)).query).toBeDefined());
// This shows only that no query was reported, not which step refused it. That can be a second
// statement, a word from `changing`, a path such as far.shop.dbo.orders with four parts, a
// function that reaches outside, or the grammar.
test.each(others)("%s does more: %s", async (engine, text) => expect((await intentOf(text, engine)).query).toBeUndefined());

/**
 * Gives undefined both when the text has no simple count and when intentOf takes it for a query,
 * as `count` is filled only for a single statement that isn't one.
 */
const counted = async (text: string, engine: EngineId = "pgsql"): Promise<string | undefined> =>
    (await intentOf(text, engine)).count?.statement;

test("the rows of a plain change can be counted in advance", async () => {
    // The table is what stands between UPDATE and SET, and the condition is copied from WHERE to
    // the end. The inner FROM doesn't prevent the count, because only words at depth 0 are
    // compared with `others`.
    expect(await counted("update shop.orders o set status = 'open' where o.id in (select id from paid)")).toBe(
        "select count(*) from shop.orders o\nwhere o.id in (select id from paid)",
    );
    // The semicolon is gone before the count is built. Without a WHERE, the table's part runs to
    // the end of the text.
    expect(await counted("DELETE FROM orders;", "mssql")).toBe("select count(*) from orders");
    // The comment has to go first, or its apostrophe could be taken for the start of a string that
    // swallows the condition.
    expect(await counted("delete from bills -- only this year's\nwhere year = 2026")).toBe("select count(*) from bills\nwhere year = 2026");
    // FROM and USING at the top level bring in a second table, which the copied condition would
    // need but the count wouldn't name. DROP has no rows to count.
    for (const text of ["update a set x = 1 from b where a.id = b.id", "delete from a using b where a.id = b.id", "drop table a"]) {
        expect(await counted(text)).toBeUndefined();
    }
    // The comma before SET means several tables, so one number wouldn't tell which rows change.
    expect(await counted("update a, b set a.x = 1 where a.id = b.id", "mysql")).toBeUndefined();
    // Everything from WHERE on is copied, including the DROP, and no word list contains that word.
    // Only the grammar check in countOf keeps it from running as part of the count, before the
    // user is asked.
    expect(await counted("delete from orders where n = 1 drop table orders", "mssql")).toBeUndefined();
});

// What is shown must be what is sent, so nothing may hide in a comment or behind wide space. In
// the first row the carriage return ends the comment, which makes the DELETE a statement of its
// own. A view keeps its comments because the server stores them. In the last row the second string
// continues the E'' string, so its backslash still escapes the quote and `-- '` is text.
test.each<[EngineId, string, string[]]>([
    [
        "pgsql",
        "insert into log values (1) -- for the record; we no longer\r; delete from orders",
        ["insert into log values (1)", "delete from orders"],
    ],
    [
        "mysql",
        "delimiter //\ncreate procedure p() begin select 1; end //\ndelimiter ;\ncall p()",
        ["create procedure p() begin select 1; end", "call p()"],
    ],
    ["mysql", `select 1 /*${"\u00A0".repeat(400)}*/;drop/**/table/**/victim`, ["select 1", "drop table victim"]],
    ["mysql", "select /*+ NO_INDEX(o) */ * /*+ or all */ from orders o", ["select /*+ NO_INDEX(o) */ * from orders o"]],
    ["mysql", "select /*+ SET_VAR(sql_mode) */ 1", ["select 1"]],
    ["mssql", "insert into log values (1) delete from orders", ["insert into log values (1)\ndelete from orders"]],
    ["mssql", "if 1 = 1 begin update t set a = 1; delete t end", ["if 1 = 1 begin\nupdate t set a = 1;\ndelete t end"]],
    ["mssql", "create view v as -- the new ones\nselect 1 as a", ["create view v as -- the new ones\nselect 1 as a"]],
    ["pgsql", "select E'a'\n'b\\'c' -- '", ["select E'a'\n'b\\'c' -- '"]],
])("%s: what is shown and sent of %j", async (engine, text, statements) => {
    // Each entry is sent separately, so the number and order matter. A SQL Server batch stays one
    // entry, with its statements on lines of their own.
    expect((await intentOf(text, engine)).statements).toEqual(statements);
});

test("console commands are reported before the user is asked", async () => {
    // The message also quotes the start of the piece, so only its fixed part is compared.
    expect((await intentOf("select 1 \\gset", "pgsql")).problem).toContain("is for a console");
});

// In "delete o from orders o", the alias is found again right after orders, which follows FROM, so
// orders is reported. A WITH name is traced to its table only for SQL Server; the SQLite row keeps
// the name as it stands. The UPDATE after DO and the REPLACE after OR belong to the INSERT and add
// no entry.
test.each<[EngineId, string, string]>([
    ["pgsql", "delete from only shop.orders", "shop.orders, deletes"],
    ["pgsql", "with gone as (delete from a returning *) insert into b select * from gone", "a, deletes; b"],
    ["pgsql", "insert into a select 1 on conflict do update set n = 1", "a"],
    ["pgsql", "truncate a, b", "a; b"],
    ["pgsql", "truncate a cascade", "a, deletes, empties"],
    ["mssql", "delete top (5) orders where n = 1", "orders, deletes"],
    ["mssql", "update o set n = 1 from orders as o join lines on lines.n = o.n", "orders"],
    ["mysql", "delete o from orders o join lines l on l.n = o.n", "orders, deletes"],
    ["mssql", "with old as (select *, row_number() over (order by id) as n from dbo.orders) delete old where n > 1", "dbo.orders, deletes"],
    ["mssql", "with a as (select 1 as b), Old (n) as (select id from orders) delete from old where n > 1", "orders, deletes"],
    ["sqlite", "with orders as (select * from lines) delete from orders", "orders, deletes"],
    ["mysql", "replace low_priority orders values (replace('a', 'b', 'c'))", "orders, deletes"],
    ["oracle", "merge into a using b on (a.n = b.n) when matched then update set m = 1 delete where m = 2", "a"],
    ["sqlite", "insert or replace into orders values (1)", "orders"],
])("%s tells which tables change: %s", async (engine, text, tables) => {
    // `changes` is missing when the text is a plain query or has a problem. The empty list then
    // makes the comparison fail with a readable difference.
    const { changes = [] } = await intentOf(text, engine);
    expect(
        changes
            .map(({ path, deletes, empties }) => [path.join("."), deletes && "deletes", empties && "empties"].filter(Boolean).join(", "))
            .join("; "),
    ).toBe(tables);
});
