import { expect, test } from "vitest";
import type { EngineId } from "./engines.ts";
import { intentOf } from "./statementIntent.ts";

const queries: [EngineId, string][] = [
    ["pgsql", "select * from orders where note = 'delete from it'"],
    ["pgsql", "with recent as (select * from orders) select count(*) from recent;"],
    ["pgsql", "/* why */ explain select 1"],
    ["pgsql", "table orders"],
    ["pgsql", "select pg_size_pretty(pg_total_relation_size('orders')) from pg_stat_activity"],
    ["mysql", "select `update` from orders"],
    ["mysql", "show create table orders"],
    ["mysql", "show create procedure ship"],
    ["pgsql", "select pg_wal_lsn_diff(pg_last_wal_receive_lsn(), pg_last_wal_replay_lsn())"],
    ["mssql", "with x as (select 1 as a) select * from x order by a"],
    ["oracle", "select * from orders fetch first 3 rows only"],
    ["mssql", "select 1.5, o.n from shop.dbo.orders o"],
    ["sqlite", "select * from orders"],
    ["sqlite", "pragma table_info(orders)"],
];

const others: [EngineId, string][] = [
    ["pgsql", "select 1; delete from orders"],
    ["pgsql", "with gone as (delete from orders returning *) select * from gone"],
    ["pgsql", "select * into copy from orders"],
    ["pgsql", "explain analyze select 1"],
    ["pgsql", "select pg_terminate_backend(1)"],
    ["pgsql", "select * from orders for update"],
    ["pgsql", "do $$ begin delete from orders; end $$"],
    ["pgsql", "copy orders to '/tmp/x'"],
    ["pgsql", "select frm orders whre"],
    ["pgsql", 'select "pg_terminate_backend"(1)'],
    ["pgsql", 'select U&"pg_terminate\\005fbackend"(1)'],
    ["pgsql", "select 'a\\'' , pg_terminate_backend(1), ' '"],
    ["pgsql", "select * from ts_stat('select pg_terminate_backend(1)')"],
    ["pgsql", "select pg_wal_replay_pause()"],
    ["pgsql", "select lo_put(1, 0, 'x')"],
    ["mysql", "select '\\' , load_file(0x41) -- '"],
    ["mysql", "select nextval(numbers)"],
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
    ["mssql", "select next value for numbers"],
    ["mssql", "select * from orders with (tablockx)"],
    ["mssql", "select 1 from orders shutdown"],
    ["oracle", "select * from orders for update"],
    ["oracle", "select * from orders@far"],
    ["oracle", "select numbers.nextval from dual"],
    ["oracle", "with function f return number is begin commit; return 1; end; select f from dual"],
    ["oracle", "begin delete from orders; end;"],
    ["sqlite", "delete from orders returning *"],
    ["sqlite", "pragma locking_mode = exclusive"],
    ["sqlite", "begin immediate"],
    ["sqlite", "create table copy (n int)"],
    ["sqlite", "pragma wal_checkpoint"],
    ["sqlite", ""],
];

test.each(queries)("%s reads: %s", async (engine, text) => expect((await intentOf(text, engine)).isQuery).toBe(true));
test.each(others)("%s does more: %s", async (engine, text) => expect((await intentOf(text, engine)).isQuery).toBe(false));

const counted = async (text: string, engine: EngineId = "pgsql"): Promise<string | undefined> => (await intentOf(text, engine)).countQuery;

test("the rows of a plain change can be counted beforehand", async () => {
    expect(await counted("update shop.orders o set status = 'open' where o.id in (select id from paid)")).toBe(
        "select count(*) from shop.orders o where o.id in (select id from paid)",
    );
    expect(await counted("DELETE FROM orders", "mssql")).toBe("select count(*) from orders");
    for (const text of ["update a set x = 1 from b where a.id = b.id", "delete from a using b where a.id = b.id", "drop table a"]) {
        expect(await counted(text)).toBeUndefined();
    }
    expect(await counted("update a, b set a.x = 1 where a.id = b.id", "mysql")).toBeUndefined();
});

test("what counts rows beforehand, unasked, is a mere query itself", async () => {
    expect(await counted("delete from orders where pg_terminate_backend(1)")).toBeUndefined();
    expect(await counted("delete from orders where load_file('/etc/passwd') > ''", "mysql")).toBeUndefined();
    expect(await counted("delete from orders where n = 1 drop table orders", "mssql")).toBeUndefined();
    expect(await counted("delete from orders where writefile('x', 'y')", "sqlite")).toBeUndefined();
});
