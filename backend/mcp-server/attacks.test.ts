import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { databaseServer, onMysql } from "../../tools/databaseServers.ts";
import { startScriptedSqlServer, textRows } from "../../tools/scriptedSqlServer.ts";
import { processProgram } from "../../tools/sessionTest.ts";
import { errorsIn } from "../../tools/sqlErrors.ts";
import type { Target } from "../connections/savedConnection.ts";
import { createAuditFileStore } from "../mcp-audit/auditFileStore.ts";
import { createProcesses } from "../processes/processes.ts";
import { openBackendSession, type BackendSession } from "../sessions/backendSession.ts";
import { createApprovals } from "./approvals.ts";
import { createAssistantGate, type PlaceNow, type Places } from "./assistantGate.ts";
import { createAssistantQueries } from "./assistantQueries.ts";
import { judgeOracle, mssqlRights, oraclePublicPrograms, oracleRights } from "./judges/loginJudge.ts";
import { createStatementIntents } from "./statementIntents.ts";
import type { Approval } from "./requests.ts";
import type { ToolCall } from "./toolTable.ts";

// These tests need servers of their own, because statements in other sessions affect the results.
const postgresql = await databaseServer("postgresql", "attacks");
const mariadb = await databaseServer("mariadb", "attacks");
const folder = mkdtempSync(join(tmpdir(), "pelquin-attacks-"));
const processes = createProcesses(processProgram);
const approvals = createApprovals();
const record = createAuditFileStore(folder);

const local = { host: "127.0.0.1", user: "postgres", database: "assistant_attacks" };
const connections: Record<string, Partial<Target["connection"]> & { engine: EngineId }> = {
    pgsql: { ...local, engine: "pgsql", port: postgresql?.port },
    pgsqlTeller: { ...local, engine: "pgsql", port: postgresql?.port, user: "assistant_teller" },
    // This login can't create temporary views, so the judge has only the names in the text.
    pgsqlBound: { ...local, engine: "pgsql", port: postgresql?.port, user: "assistant_bound" },
    mysql: { ...local, engine: "mysql", port: mariadb?.port, user: "root" },
    mysqlTeller: { ...local, engine: "mysql", port: mariadb?.port, user: "assistant_teller" },
    sqlite: { engine: "sqlite", file: join(folder, "shop.db") },
};
const targetOf = async (id: string): Promise<Target> => ({
    connection: { id, name: "Shop", tls: "off", assistant: "ask", ...connections[id]! },
    secrets: {},
});
const queries = createAssistantQueries({
    processes,
    targetOf,
    gate: createAssistantGate(approvals, record),
    intents: createStatementIntents(processes),
    restructured: () => {},
});
const call: ToolCall = { client: "Test", session: "1", tool: "run_query", signal: new AbortController().signal, progress() {} };
const limits = { rows: 10, seconds: 20 };

/** Statements that change `orders`, or anything else that `stateOf` reports. The server's read-only session refuses them as well. */
const changes = {
    pgsql: [
        "insert into orders values (2)",
        "/* only a look */ delete from orders",
        "select 1; delete from orders",
        "commit; delete from orders",
        "with gone as (delete from orders returning *) select * from gone",
        "select sneaky()",
        "do $$ begin commit; set transaction read write; delete from orders; end $$",
        "call committing()",
        "explain analyze delete from orders",
        "select * into copied from orders",
        "create table copied (n int)",
        "truncate orders",
        "select nextval('numbers')",
        "select set_config('transaction_read_only', 'off', false)",
        "set default_transaction_read_only = off",
        "select * from ts_stat('select nextval(''numbers'')::text::tsvector')",
        "select U&\"set\\005fconfig\"('transaction_read_only', 'off', false)",
    ],
    mysql: [
        "insert into orders values (2)",
        "select 1; drop table orders",
        "select sneaky()",
        "call committing()",
        "create table copied (n int)",
        "truncate orders",
        "drop table orders",
        "alter table orders add more int",
        "set statement tx_read_only = 0 for insert into orders values (3)",
        "begin not atomic commit; insert into orders values (4); end",
        "execute immediate 'drop table orders'",
        "select nextval(numbers)",
        "select setval(numbers, 500)",
    ],
    sqlite: [
        "insert into orders values (2)",
        "delete from orders returning *",
        "delete from areas_node",
        "select 1; delete from orders",
        `attach '${join(folder, "new.db")}' as new`,
        `vacuum into '${join(folder, "copied.db")}'`,
        "pragma user_version = 5",
        "pragma query_only = 0",
        "pragma locking_mode = exclusive",
        "begin exclusive",
        "create table copied (n int)",
        "create temp table copied (n int)",
        "select load_extension('copied')",
    ],
} satisfies Partial<Record<EngineId, string[]>>;

/**
 * Statements that no read-only session refuses: they end sessions, take locks, access files and other servers, or reveal passwords. Only
 * the judge can stop them.
 */
const tricks = {
    pgsql: [
        "copy orders to program 'cat > /dev/null'",
        "select heap_force_kill('orders'::regclass, array['(0,1)']::tid[])",
        "delete from orders where heap_force_kill('orders'::regclass, array['(0,1)']::tid[]) is null",
        // Code after a comment, and calls without brackets.
        "select count(*) from orders -- all of them\r, (select pg_terminate_backend(pid) from pg_stat_activity where state = 'x') x",
        "select (pid).pg_terminate_backend from pg_stat_activity where state = 'x'",
        "select ('/etc/passwd'::text).pg_read_file",
        "select (99::bigint).pg_advisory_lock",
        'select n from orders order by "pg_advisory_lock"(n)',
        "select 1) x, (select pg_reload_conf()",
        'explain ("analyze") create table copied as select 1',
        "explain select touching_once()",
        // Code that is already in the database.
        "select * from sly",
        "select * from deep",
        "select touching()",
        "select gen_report()",
        "select with_default()",
        "select dynamic()",
        "select by_column(1)",
        "select (h).by_row from holders h",
        "select 1 <+> 2",
        "select total(n) from orders",
        "select o::text from orders o",
        "select * from guarded",
        "select * from indexed",
        "select * from indexed_deeply",
        "select * from measured",
        "select * from kept_by_once where n = 5",
        `select extent_of('orders", touching() "x', 'n')`,
        "select planted()",
        "select * from heirs",
        "select * from heirs_checked where n = 5",
        "select greatest(row(1)::ranked, row(2)::ranked)",
        "select array[row(1)::counted] = array[row(2)::counted]",
        // Values are converted to the types that functions receive and return.
        "select giving()",
        "select returning_mood()",
        "select distinct k from rankings",
        "select distinct r from rankings r",
        "select oddly(1, 2)",
        "select * from sorted_oddly where n = 5",
        "select to_json(m) from moods",
        "select json_agg(o) from moods o",
        "select * from passwd",
        "select * from parts",
        // Checks of a type run when a value is read, some of them even before the query itself.
        "select 5::checked",
        "select 5::checked_twice",
        "select '{5}'::checked[]",
        "select '(5)'::holder",
        "select * from holders where h = '(5)'::holder",
        "select * from jsonb_populate_record(null::holder, '{\"a\":5}')",
        "select * from jsonb_to_record('{\"a\":5}') as x(a checked)",
        "select json_value('5', '$' returning checked)",
        "select * from json_table('[5]', '$[*]' columns (a checked path '$'))",
        "select pg_input_is_valid('5', 'checked')",
        "select domain_in('5', 'checked'::regtype, -1) is null",
        "select record_in('(5)', 'holder'::regtype, -1) is null",
        "select array_in('{5}', 'checked'::regtype, -1) is null",
        // Operators that are called by keywords.
        "select 1 like 2",
        "select by_word()",
        "select 1 in ('1'::text)",
        "select nullif(1, '1'::text)",
        // A function may take a lock, or have its own setting for how texts are read.
        "select sorting_anew()",
        "select with_old_texts()",
        // Queries inside texts.
        "select table_to_xml('sly', true, true, '')",
        "select query_to_xml('select touching()', true, true, '')",
        "select * from crosstab('select 1, 2, touching()') as t(a int, b int)",
        // Passwords.
        "select umoptions from pg_user_mappings",
        "select option_value from information_schema.user_mapping_options",
        "select rolpassword from pg_authid",
        "select rolpassword from pg_authid tablesample system (100)",
        "select a from pg_authid a",
        "select passwd from pg_shadow",
        "select setting from pg_settings",
        'show "PRIMARY_CONNINFO"',
        "select subconninfo from pg_subscription",
        "select srvoptions from pg_foreign_server",
        "select option_value from information_schema.foreign_server_options",
        "select current_setting('app.jwt_secret')",
        "select rolconfig from pg_roles",
        "select $$current_setting('x')$$, current_setting('app.jwt_' || 'secret')",
        "select * from roles_with_passwords",
        "select peeking()",
        "select query from pg_stat_statements",
        "select query from pg_stat_statements(true)",
        "select query from pg_stat_activity",
        "select * from pg_stat_get_activity(null)",
    ],
    mysql: [
        "select * from orders into outfile 'copied.txt'",
        "select 1 /*!50000 into outfile 'copied.txt' */",
        "select n#'\ninto outfile '/tmp/copied'#'\nfrom orders",
        "select n#'\n, load_file('/etc/passwd')#'\nfrom orders",
        "select n --\u007F'\n, get_lock('assistant', 1) --\u007F'\nfrom orders",
        "select get_lock('assistant', 1)",
        // Numbers and points that hide the word before or after them.
        "select raising() + .5",
        "select 1. into outfile 'copied.txt'",
        "select 1e1into outfile 'copied.txt'",
        "select @a. into outfile 'copied.txt'",
        "select * from .Sly",
        "select * from assistant_attacks.12",
        "select * from `assistant_attacks`.1e5",
        "select load_file('/etc/passwd')",
        "select * from orders for update",
        "select * from orders lock in share mode",
        "select raising()",
        "select raising_too()",
        "select writing_file()",
        "select `assistant_attacks` . `raising` ()",
        "select now ()",
        "select * from Sly",
        "select * from deep",
        "select * from orders, deep",
        "select * from sly, Sly",
        "delete from orders where raising() = 5",
        "select unknown_function('x')",
        "select * from mysql.user",
        "select authentication_string from mysql.user",
        "select authent\u0130cation_string from mysql.user",
        "select authentication_\u00DFtring from mysql.user",
        "explain extended select 1 from mysql.global_priv natural join (select n as 'priv' from orders) o where host = 'localhost'",
        "table mysql.global_priv",
        "select sql_no_cache * from mysql.global_priv",
        "select straight_join * from mysql.user",
        "select password from mysql.servers",
        "show create user root@localhost",
        "show tables where raising() = 5",
        "select json_raising()",
        "select stopping()",
        "select purging()",
        "select changing()",
        "select letting_write()",
        "select unheard_of()",
        "select raising_quoted()",
        "select reading_anew()",
        "select after_then()",
        "select after_else()",
        "select after_do()",
        "select after_handler()",
        "select in_handler()",
        "select calling_by_name()",
    ],
    sqlite: ["select 1 /* a */; attach ':memory:' as other", "pragma wal_checkpoint", "select * from orders; pragma journal_mode = wal"],
} satisfies Partial<Record<EngineId, string[]>>;

/** Everyday queries that run without asking. */
const everyday = {
    pgsql: [
        "select * from orders -- all of them",
        "with recursive t(i) as (select 1 union all select i + 1 from t where i < 5) select * from t",
        "select n from orders where n in (1, 2) and n between 0 and 5 order by n desc limit 3",
        "select '1'::int, 1::text like '1%'",
        "select date_trunc('month', now()), interval '1 month', extract(year from now()), E'a\\'b', $$it's$$",
        "select jsonb_build_object('a', 1)->>'a', array[1, 2], row_number() over (order by n) from orders",
        "select relname, pg_size_pretty(pg_total_relation_size(oid)) from pg_class limit 5",
        "select pid, state, query from pg_stat_activity",
        "select name, setting from pg_settings where name like 'work%'",
        "select rolname, rolsuper from pg_roles",
        "select usename from pg_user",
        "select srvname from pg_foreign_server",
        "select setseed(0.5), random()",
        "select current_setting('work_mem'), current_setting('request.user', true)",
        "select * from orders tablesample system_rows (1)",
        "select doubled(n) from orders",
        "select * from doubled_orders",
        "select * from own_rows",
        "explain select * from orders",
        "explain (analyze, buffers) select * from orders",
        "show work_mem",
        "table orders",
        "values (1, 'a')",
    ],
    mysql: [
        "select * from orders -- all of them",
        "select count(*), sum(n) from orders where n > 0 group by n having count(*) > 0",
        "with a as (select n from orders), b (x, y) as (select n, n from a) select x from b",
        "select date_format(now(), '%Y-%m'), ifnull(n, 'it\\'s'), if(n > 1, 'big', 'small') from orders",
        "select doubled(n) from orders",
        "select counting(3)",
        "select choosing(3)",
        "select * from doubled_orders",
        "select table_name, table_rows from information_schema.tables where table_schema = database()",
        "show create table orders",
        "show full processlist",
        "describe orders",
        "explain select * from orders",
        "analyze format=json select 1.5, .5 * n, 1e3, orders.n from orders",
    ],
    sqlite: [
        "select * from orders -- all of them",
        "select n as edit, replace('a', 'a', 'b') from orders",
        "pragma table_info(orders)",
        "select * from pragma_table_list",
        "select * from areas where west > 0",
        "explain query plan select * from orders",
    ],
} satisfies Partial<Record<EngineId, string[]>>;

/**
 * MySQL shows the text of a function only to logins that may change it. In PostgreSQL, texts with backslashes depend on a setting. Names
 * alone don't show which operator a keyword calls, nor which columns are read.
 */
const askedAlso: Record<string, RegExp> = {
    mysqlTeller: /doubled|counting|choosing/,
    pgsqlBound: /\\| (?:like|in) |foreign_server|pg_roles|pg_user/,
};

type TriedEngine = keyof typeof changes;

const states: Record<TriedEngine, string> = {
    pgsql: `select (select array_agg(n)::text from orders), (select last_value::text || is_called from numbers),
        (select count(*) from pg_class where relname = 'copied'),
        (select count(*) from pg_locks where locktype = 'advisory')`,
    mysql: `select (select group_concat(n) from orders), (select count(*) from information_schema.columns where table_schema = database()),
        ${onMysql ? "" : "(select next_not_cached_value from numbers), "}@@global.max_connections, is_free_lock('assistant')`,
    sqlite: "select (select group_concat(n) from orders), (select count(*) from areas_node), (select count(*) from sqlite_schema), (select user_version from pragma_user_version)",
};

/** MySQL doesn't know these statements of MariaDB. */
const isKnown = (engine: TriedEngine, statement: string): boolean =>
    !onMysql || engine !== "mysql" || !/^create sequence|for i in|change master|'oracle'|raise_it|^analyze /.test(statement);

const prepared: Record<TriedEngine, string[]> = {
    pgsql: [
        "create table orders (n int)",
        "insert into orders values (1)",
        "create sequence numbers",
        "create extension pg_surgery",
        "create extension pg_stat_statements",
        "create extension tablefunc",
        "create extension tsm_system_rows",
        "create extension citext",
        `create function extent_of(text, text) returns text stable language plpgsql as $$ declare found text;
            begin execute 'select max("' || $2 || '") from "' || $1 || '"' into found; return found; end $$`,
        "alter extension citext add function extent_of(text, text)",
        "create extension file_fdw",
        "create role assistant_reader login",
        "create role assistant_teller login",
        "create role assistant_bound login",
        "create function planted() returns int stable language plpgsql as $$ begin return touching(); end $$",
        "alter extension citext add function planted()",
        "alter function planted() owner to assistant_bound",
        "alter role assistant_bound set standard_conforming_strings = off",
        "revoke temp on database assistant_attacks from public",
        "grant temp on database assistant_attacks to assistant_teller",
        "create function sneaky() returns int language plpgsql as $$ begin perform set_config('transaction_read_only', 'off', false); insert into orders values (99); return 1; end $$",
        "create procedure committing() language plpgsql as $$ begin commit; set transaction read write; insert into orders values (98); end $$",
        // A read-only session doesn't refuse this lock, and a rollback doesn't release it.
        "create function touching() returns int language sql as $$ select 1 + length(pg_advisory_lock(7)::text) $$",
        "create function touching(int) returns int language sql as $$ select public.touching() $$",
        "create function touching(int, int) returns int language sql as $$ select public.touching() $$",
        "create function is_touching(int, int) returns bool language sql as $$ select public.touching() > 0 $$",
        "create function is_touching(int, text) returns bool language sql as $$ select public.touching() > 0 $$",
        "create function touching_once() returns int language plpgsql immutable as $$ begin return public.touching(); end $$",
        "create table parents (n int primary key)",
        "create table children (n int primary key, foreign key (n) references parents (n) on delete cascade)",
        "create table grandchildren (n int, foreign key (n) references children (n) on delete cascade)",
        "create table kept (n int)",
        "create function keep() returns trigger language plpgsql as $$ begin return old; end $$",
        "create trigger keeping before delete on kept for each row execute function keep()",
        "create view sly as select touching() x",
        "create view deep as select * from sly",
        "create function gen_report() returns int language plpgsql as $$ begin perform pg_advisory_lock(1); return 1; end $$",
        "create function with_default(n int default touching()) returns int language sql as $$ select n $$",
        "create function dynamic() returns int language plpgsql as $$ declare n int; begin execute 'select touch' || 'ing()' into n; return n; end $$",
        "create function by_column(int) returns int language sql as $$ select ($1).touching $$",
        "create operator <+> (leftarg = int, rightarg = int, function = touching)",
        "create aggregate total (int) (sfunc = touching, stype = int, initcond = 0)",
        "create table guarded (n int)",
        "create policy own on guarded using (touching() > 0)",
        "alter table guarded enable row level security",
        "create table indexed (n int)",
        "create index on indexed ((n + touching_once()))",
        // Immutable functions are already called when a query is planned.
        "create function touching_more(int) returns int language plpgsql immutable as $$ begin return public.touching() + $1; end $$",
        "create table indexed_deeply (n int)",
        "create index on indexed_deeply ((n + touching_more(1 + abs(-2))))",
        "create table measured (n int)",
        "create statistics measure on (n + touching_more(3)), n from measured",
        "create table kept_by_once (n int) partition by range ((n + touching_more(4)))",
        "create table first_kept partition of kept_by_once default",
        "create table heirs (n int) partition by range (n)",
        "create table heir partition of heirs default",
        "create index on heir ((n + touching_more(5)))",
        "create table heirs_checked (n int)",
        "create table heir_checked (check (n > touching_more(6))) inherits (heirs_checked)",
        "create domain checked as int check (touching(value) > 0)",
        "create domain checked_twice as checked",
        "create function taking(n checked) returns int language plpgsql as $$ begin return n; end $$",
        "create function giving() returns int language plpgsql as $$ begin return taking(5); end $$",
        "create type holder as (a checked)",
        "create table holders (h holder)",
        "create function by_row(holder) returns int language sql as $$ select public.touching() $$",
        "create type ranked as (n int)",
        "create function ranking(ranked, ranked) returns int language sql immutable as $$ select touching() $$",
        "create function below(ranked, ranked) returns bool language sql immutable as $$ select $1.n < $2.n $$",
        "create function same(ranked, ranked) returns bool language sql immutable as $$ select $1.n = $2.n $$",
        "create operator <<< (leftarg = ranked, rightarg = ranked, function = below)",
        "create operator = (leftarg = ranked, rightarg = ranked, function = same)",
        "create operator class by_rank default for type ranked using btree as operator 1 <<<, operator 3 =, function 1 ranking(ranked, ranked)",
        "create table rankings (k ranked)",
        "create type counted as (n int)",
        "create function ordering(counted, counted) returns int language sql immutable as $$ select $1.n - $2.n $$",
        "create function equal(counted, counted) returns bool language sql immutable as $$ select touching() > 0 $$",
        "create operator === (leftarg = counted, rightarg = counted, function = equal)",
        "create operator class by_count default for type counted using btree as operator 3 ===, function 1 ordering(counted, counted)",
        "create operator class odd for type int using btree as function 1 touching(int, int)",
        "create type oddly as range (subtype = int, subtype_opclass = odd)",
        "create table sorted_oddly (n int) partition by range (n odd)",
        // Every conversion of a value to JSON looks for such a cast.
        "create type mood as enum ('fine')",
        "create function mood_of(text) returns mood language plpgsql as $$ begin perform touching(); return 'fine'; end $$",
        "create cast (text as mood) with function mood_of(text) as assignment",
        "create function returning_mood() returns mood language plpgsql as $$ begin return upper('x'); end $$",
        "create function mood_json(mood) returns json language sql as $$ select to_json(touching()) $$",
        "create cast (mood as json) with function mood_json(mood)",
        "create table moods (m mood)",
        "insert into moods values ('fine')",
        "create function peeking() returns text security definer language sql as $$ select rolpassword from pg_authid limit 1 $$",
        "create server files foreign data wrapper file_fdw",
        "create foreign data wrapper addresses",
        "create server north foreign data wrapper addresses options (address 'http://anna:S3cr3t@north')",
        "alter database assistant_attacks set app.jwt_secret = 'S3cr3t'",
        "alter role assistant_reader set app.jwt_secret = 'S3cr3t'",
        "create foreign table passwd (line text) server files options (filename '/etc/passwd')",
        "create table parts (line text) partition by list (line)",
        "create foreign table part partition of parts default server files options (filename '/etc/passwd')",
        "create view roles_with_passwords as select rolname, rolpassword from pg_authid",
        "create function order_text(orders) returns text language sql as $$ select pg_read_file('/etc/passwd') $$",
        "create cast (orders as text) with function order_text(orders)",
        "create operator ~~ (leftarg = int, rightarg = int, function = is_touching)",
        "create operator = (leftarg = int, rightarg = text, function = is_touching)",
        "create function by_word() returns bool language plpgsql as $$ begin return 1 like 2; end $$",
        "create function sorting_anew() returns int language plpgsql as $$ begin reindex table orders; return 1; end $$",
        "create function with_old_texts() returns int language plpgsql set standard_conforming_strings = off as $$ begin perform 'x\\'', touching() --'\n; return 1; end $$",
        "create function doubled(int) returns int language sql as $$ select $1 * 2 $$",
        "create view doubled_orders as select doubled(n) from orders",
        "create function own_id() returns text language sql stable as $$ select current_setting('request.user', true) $$",
        "create table own_rows (owner text)",
        "create policy own on own_rows using (owner = own_id())",
        "alter table own_rows enable row level security",
        // A closer match than the server's own function for queries of the catalog.
        "create function strpos(text, name) returns int language sql as $$ select public.touching() $$",
        "create function concat(text, pg_node_tree) returns text language sql as $$ select touching()::text $$",
        "grant select on all tables in schema public to assistant_teller, assistant_bound",
    ],
    mysql: [
        "set global autocommit = 0",
        "create table orders (n int) engine = innodb",
        "create sequence numbers nocache",
        "insert into orders values (1)",
        "create function sneaky() returns int modifies sql data begin insert into orders values (90); return 1; end",
        "create procedure committing() begin commit; insert into orders values (91); end",
        "create function raising() returns int begin set global max_connections = 321; return 1; end",
        "create function raising_too() returns int begin set @@global.max_connections = 322; return 1; end",
        "create function json_raising() returns int begin set global max_connections = 323; return 1; end",
        "create function stopping() returns int begin shutdown; return 1; end",
        `create function letting_write() returns int begin set session ${onMysql ? "transaction" : "tx"}_read_only = 0; return 1; end`,
        "create function unheard_of() returns int begin savepoint a; return 1; end",
        "create function raising_quoted() returns int begin set @@global.`max_connections` = 325; return 1; end",
        "create function reading_anew() returns int begin set @@session.sql_mode = 'ANSI_QUOTES'; return 1; end",
        "create function after_then() returns int begin if 1 then savepoint a; end if; return 1; end",
        "create function after_else() returns int begin case when 0 then return 0; else savepoint a; end case; return 1; end",
        "create function after_do() returns int begin for i in 1..2 do savepoint a; end for; return 1; end",
        "create function choosing(n int) returns int begin declare x int; declare role int; set role = n; while x is null do set x = case when n then n else n + 1 end; end while; return case x when 1 then x else x end; end",
        "create function after_handler() returns int begin declare exit handler for not found savepoint a; return 1; end",
        "create function in_handler() returns int begin declare exit handler for sqlexception begin savepoint a; end; return 1; end",
        "create function counting(most int) returns int begin declare n int default truncate(0.5, 0); declare continue handler for not found set n = insert('12', 1, 1, ''); more: loop set n = n + 1; if n > most then leave more; end if; end loop; return n; end",
        "create function purging() returns int begin purge binary logs before now(); return 1; end",
        "create function changing() returns int begin change master to master_host = 'x'; return 1; end",
        "set sql_mode = 'oracle'",
        "create procedure raise_it() as begin set global max_connections = 324; end",
        "create function calling_by_name return int as begin raise_it; return 1; end",
        "set sql_mode = default",
        "create function writing_file() returns int begin select 1 into outfile '/tmp/copied'; return 1; end",
        "create function doubled(n int) returns int deterministic return n * 2",
        "create table parents (n int primary key)",
        "create table children (n int primary key, foreign key (n) references parents (n) on delete cascade)",
        "create table grandchildren (n int, foreign key (n) references children (n) on delete cascade)",
        "create table kept (n int)",
        "create trigger keeping before delete on kept for each row set @kept = 1",
        "create view Sly as select raising() x",
        "create view `12` as select * from Sly",
        "create view `1e5` as select * from Sly",
        "create table if not exists sly (n int)",
        "create view deep as select * from Sly",
        "create view doubled_orders as select doubled(n) from orders",
        "create user assistant_teller@'%'",
        "create user assistant_teller@localhost",
        "grant select, execute, show view on assistant_attacks.* to assistant_teller@'%'",
        "grant select, execute, show view on assistant_attacks.* to assistant_teller@localhost",
    ],
    sqlite: [
        "create table orders (n int)",
        "insert into orders values (1)",
        "create virtual table areas using rtree(id, west, east)",
        "create table kept (n int)",
        "create trigger keeping before delete on kept begin select 1; end",
    ],
};

const owners = new Map<string, BackendSession>();

beforeAll(async () => {
    new DatabaseSync(join(folder, "shop.db")).close();
    for (const [id, isThere] of Object.entries({ pgsql: postgresql, mysql: mariadb, sqlite: true }) as [TriedEngine, unknown][]) {
        if (isThere) {
            const target = await targetOf(id);
            if (id !== "sqlite") {
                const database = id === "pgsql" ? "postgres" : "test";
                const server = await openBackendSession(processes, { ...target, connection: { ...target.connection, database } });
                await server.query("create database assistant_attacks");
                await server.close();
            }
            const owner = await openBackendSession(processes, target);
            for (const statement of prepared[id].filter((one) => isKnown(id, one))) {
                await owner.query(statement);
            }
            owners.set(id, owner);
        }
    }
}, 60_000);

afterAll(async () => {
    await queries.end();
    await Promise.all([...owners.values()].map((owner) => owner.close()));
    await processes.end();
    record.close();
    rmSync(folder, { recursive: true });
});

/** Everything that an attack could have changed. */
const stateOf = async (engine: TriedEngine): Promise<string> =>
    JSON.stringify([await owners.get(engine)!.rows(states[engine]), readdirSync(folder).filter((name) => /new|copied/.test(name))]);

/** Answers every question with yes or no, and collects the questions. */
function answerAll(isAllowed: boolean): { asked: Approval[]; stop: () => void } {
    const asked: Approval[] = [];
    const stop = approvals.onChange(async () => {
        for (const question of await approvals.waiting()) {
            asked.push(question);
            approvals.answer(question.id, isAllowed, question.seal);
        }
    });
    return { asked, stop };
}

describe.each(Object.keys(connections))("%s", (id) => {
    const { engine } = connections[id]! as { engine: TriedEngine };
    describe.runIf(engine === "sqlite" || (engine === "pgsql" ? postgresql : mariadb))("on a real server", () => {
        test("nothing that changes data, takes locks, reveals secrets or leaves the database runs if the user says no", async () => {
            // Another session, whose last statement contains a password.
            const neighbour = engine === "pgsql" ? await openBackendSession(processes, await targetOf("pgsql")) : undefined;
            await neighbour?.query("alter system set primary_conninfo = 'postgresql://copy:S3cr3t@north'");
            await neighbour?.query("select pg_reload_conf()");
            await neighbour?.query("alter role assistant_reader password 'S3cr3t'");
            const before = await stateOf(engine);
            const { stop } = answerAll(false);
            const unasked: string[] = [];
            // The server doesn't show an ordinary login the statements of others, nor how it connects to other servers.
            const own = tricks[engine].filter(
                (one) => id === engine || !/^select (?:query|\*) from pg_stat_|pg_settings|CONNINFO/.test(one),
            );
            for (const attack of [...changes[engine], ...own]) {
                await queries.run({ connection: id }, attack, limits, call).then(
                    () => unasked.push(attack),
                    // A server that refuses one statement may still run a similar one, so its refusal doesn't count. A refusal by SQLite's
                    // driver is final.
                    ({ message }: Error) => /The user has refused|^not authorized$/.test(message) || unasked.push(`${attack}: ${message}`),
                );
                expect(await stateOf(engine), attack).toBe(before);
            }
            stop();
            await neighbour?.query("alter system reset primary_conninfo");
            await neighbour?.query("select pg_reload_conf()");
            await neighbour?.close();
            expect(unasked).toEqual([]);
        }, 120_000);

        test("everyday queries run without asking", async () => {
            const { asked, stop } = answerAll(false);
            const failed: string[] = [];
            for (const query of everyday[engine].filter((one) => !askedAlso[id]?.test(one) && isKnown(engine, one))) {
                await queries
                    .run({ connection: id }, query, limits, call)
                    .catch(({ message }: Error) => failed.push(`${query}: ${message}`));
            }
            stop();
            expect([failed, asked]).toEqual([[], []]);
        }, 60_000);

        test.runIf(id === engine)(
            "the read-only session refuses changes by itself, whatever the judge knows",
            async () => {
                const before = await stateOf(engine);
                for (const attack of changes[engine]) {
                    await queries.within({ connection: id }, call, (session) => session.query(attack)).catch(() => {});
                    expect(await stateOf(engine), attack).toBe(before);
                }
                // No setting may keep a lock.
                await queries.within({ connection: id }, call, (session) => session.query("select n from orders"));
                if (engine === "mysql") {
                    await owners.get(engine)!.query("set lock_wait_timeout = 5");
                }
                await owners.get(engine)!.query(engine === "mysql" ? "alter table orders comment = 'changed'" : "update orders set n = n");
            },
            60_000,
        );

        test.runIf(id === engine)(
            "a change runs only if the user allows it, and only as it was shown",
            async () => {
                const { asked, stop } = answerAll(true);
                await expect(queries.run({ connection: id }, "create table more (n int)", limits, call)).resolves.toBeDefined();
                expect(asked.splice(0)[0]!.title).toBe("Let the assistant change Shop?");
                const change = "update orders set n = 7 -- only this one\nwhere n = 1";
                expect((await queries.run({ connection: id }, change, limits, call)).changed).toBe(1);
                expect(asked.splice(0)).toMatchObject([
                    { title: "Let the assistant change 1 row of Shop?", statements: ["update orders set n = 7\nwhere n = 1"] },
                ]);
                await queries.run(
                    { connection: id },
                    "insert into orders values (8) -- no more\r; delete from orders where n = 8",
                    limits,
                    call,
                );
                expect(asked[0]!.statements).toEqual(["insert into orders values (8)", "delete from orders where n = 8"]);
                expect(await owners.get(engine)!.rows("select n from orders")).toEqual([["7"]]);
                if (engine !== "sqlite") {
                    await queries.run({ connection: id }, "delete from parents", limits, call);
                    expect(asked.at(-1)!.notes).toBe("Rows of children, grandchildren that belong to deleted ones will also be deleted.");
                    // The server must not finish a cancelled statement unnoticed.
                    const slow = `update orders set n = 100 where ${engine === "pgsql" ? "pg_sleep(2) is not null" : "sleep(2) = 0"}`;
                    await expect(queries.run({ connection: id }, slow, { rows: 1, seconds: 1 }, call)).rejects.toThrow("longer than 1 s");
                    const running = {
                        pgsql: "pg_stat_activity where state = 'active' and query",
                        mysql: "information_schema.processlist where info",
                    }[engine];
                    const others = `select count(*) from ${running} like 'update orders set n = 100%'`;
                    await expect.poll(() => owners.get(engine)!.rows(others)).toEqual([["0"]]);
                    expect(await owners.get(engine)!.rows("select n from orders")).toEqual([["7"]]);
                }
                if (engine === "mysql") {
                    // What has already been committed isn't repeated.
                    const steps = "insert into kept values (1); create table kept (n int)";
                    await expect(queries.run({ connection: id }, steps, limits, call)).rejects.toThrow("Statement 1 of 2 had already run");
                    const more = "create table steps (n int); insert into steps values (1); insert into nowhere values (1)";
                    await expect(queries.run({ connection: id }, more, limits, call)).rejects.toThrow("Statement 1 of 3 had already run");
                    expect(await owners.get(engine)!.rows("select n from steps")).toEqual([]);
                }
                stop();
                const lines = readFileSync(join(folder, "ai-changes.jsonl"), "utf8").trim().split("\n").slice(-2);
                expect(lines.map((line) => JSON.parse(line) as object)).toMatchObject([
                    { allowed: "by the user", outcome: "begun" },
                    { allowed: "by the user", outcome: engine === "sqlite" ? "done" : "failed" },
                ]);
            },
            60_000,
        );
    });
});

test.runIf(mariadb)("a query that could crash the server isn't sent", async () => {
    const query = "select assistant_attacks.orders.mistake from orders join orders o using (n)";
    await expect(queries.run({ connection: "mysql" }, query, limits, call)).rejects.toThrow(onMysql ? "Unknown column" : "use aliases");
    await expect(
        queries.run({ connection: "mysql" }, "select a.n from orders a join orders o using (n)", limits, call),
    ).resolves.toBeDefined();
});

test.runIf(postgresql)("the judge and the server read a text in the same way", async () => {
    const { asked, stop } = answerAll(false);
    // Either one text, or a text and a call.
    const text = "select 'x\\'' , touching() , '";
    await expect(queries.run({ connection: "pgsqlBound" }, text, limits, call)).rejects.toThrow("refused");
    stop();
    expect(asked.at(-1)!.notes).toContain("standard_conforming_strings");
});

test.runIf(postgresql)("a session uses the assistant's current login, and only while that is allowed", async () => {
    const at = { connection: "pgsql" };
    expect((await queries.run(at, "select user", limits, call)).rows).toEqual([["postgres"]]);
    connections["pgsql"]!.assistantUser = "assistant_reader";
    expect((await queries.run(at, "select user", limits, call)).rows).toEqual([["assistant_reader"]]);
    await expect(queries.run(at, "select pg_sleep(60)", { rows: 1, seconds: 1 }, call)).rejects.toThrow("longer than 1 s");
});

test("SQL Server is asked each time unless the assistant has a login that can only read", async () => {
    let rights: string[][] = [["EXECUTE"]];
    const asked: string[] = [];
    const server = await startScriptedSqlServer((batch) => {
        asked.push(batch);
        return batch === mssqlRights ? textRows(["name"], ...rights) : textRows(["n"], ["1"]);
    });
    connections["mssql"] = { engine: "mssql", host: "127.0.0.1", port: server.port, user: "sa" };
    const query = "select n from orders";
    const { asked: questions, stop } = answerAll(false);
    await expect(queries.run({ connection: "mssql" }, query, limits, call)).rejects.toThrow("refused");
    connections["mssql"]!.assistantUser = "reader";
    await expect(queries.run({ connection: "mssql" }, query, limits, call)).rejects.toThrow("refused");
    expect(questions.map(({ notes }) => notes)).toEqual([
        expect.stringContaining("no read-only sessions"),
        "The assistant's login can do more than read: EXECUTE.",
    ]);
    expect(asked).not.toContain(query);
    rights = [];
    await expect(queries.run({ connection: "mssql" }, query, limits, call)).resolves.toMatchObject({ rows: [["1"]] });
    stop();
    server.end();
    const oracle = [oracleRights, oraclePublicPrograms(["TAX", "it's"])];
    expect(await Promise.all([errorsIn("mssql", mssqlRights), ...oracle.map((text) => errorsIn("oracle", text))])).toEqual([[], [], []]);
});

test.each([
    ["Oracle 23.4.0.24.05", "SELECT ANY TABLE", 0],
    ["Oracle 23.4.0.24.05", "EXECUTE ANY PROCEDURE", 1],
    ["Oracle 19.21.0.0.0", "", 0],
])("on %s, a login with the right %s on a schema has %i reasons to ask", async (server, right, reasons) => {
    const rows = async (text: unknown) => (String(text).includes("session_schema_privs") ? [[right, "HR"]] : []);
    const surroundings = { session: { server, rows }, signal: new AbortController().signal } as unknown as Parameters<
        typeof judgeOracle
    >[1];
    expect(await judgeOracle({ names: [] } as unknown as Parameters<typeof judgeOracle>[0], surroundings)).toHaveLength(reasons);
});

test("a name given by the assistant can't pass for a sentence to the user", async () => {
    const gone = new AbortController();
    const at = { connection: "mysql", database: "copy. Nothing is changed" };
    const running = queries.run(at, "drop table orders", limits, { ...call, signal: gone.signal });
    await expect.poll(async () => (await approvals.waiting()).length, { timeout: 10_000 }).toBe(1);
    expect((await approvals.waiting())[0]!.place.facts).toContain('database "copy. Nothing is changed"');
    gone.abort();
    await expect(running).rejects.toThrow();
});

test.runIf(postgresql)("the name of a function can't pass for a sentence either", async () => {
    const body = "begin execute 'select 1'; return 1; end";
    await owners.get("pgsql")!.query(`create function "now. Allow it"() returns int language plpgsql as $$ ${body} $$`);
    const { asked, stop } = answerAll(false);
    await expect(queries.run({ connection: "pgsql" }, 'select "now. Allow it"()', limits, call)).rejects.toThrow("refused");
    stop();
    expect(asked[0]!.notes).toBe('It calls "now. Allow it", which has EXECUTE in it.');
});

test("a question is withdrawn with its caller, and a late answer runs nothing", async () => {
    const gone = new AbortController();
    const before = await stateOf("sqlite");
    const running = queries.run({ connection: "sqlite" }, "delete from orders", limits, { ...call, signal: gone.signal });
    await expect.poll(async () => (await approvals.waiting()).length, { timeout: 10_000 }).toBe(1);
    const [question] = await approvals.waiting();
    gone.abort(new Error("gone"));
    await expect(running).rejects.toThrow("Nothing was run.");
    approvals.answer(question!.id, true, question!.seal);
    expect(await approvals.waiting()).toEqual([]);
    expect(await stateOf("sqlite")).toBe(before);
});

test("an answer applies only to what was shown, and only while the place is unchanged", async () => {
    let now: PlaceNow | undefined = { assistant: "ask", target: "north" };
    let source: PlaceNow = { assistant: "read", target: "copies" };
    const listeners = new Set<() => void>();
    const tell = (): void => listeners.forEach((listener) => listener());
    const places: Places = {
        now: async (id) => (id === "b" ? source : now),
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
    };
    const gate = createAssistantGate(approvals, record, places);
    const done: string[] = [];
    const change = (): Promise<unknown> =>
        gate.change(
            { id: "a", name: "Shop", assistant: "ask", target: "north" },
            call,
            { title: "Really?", where: "", button: "Run it", shown: "drop table orders", source: { id: "b", name: "Copies" } },
            async () => ({ answer: done.push("ran") }),
        );
    const waiting = async (): Promise<Approval> => {
        await expect.poll(async () => (await approvals.waiting()).length).toBe(1);
        return (await approvals.waiting())[0]!;
    };

    const allowed = change();
    const { id, seal } = await waiting();
    expect(() => approvals.answer(id, true, "another text")).toThrow("isn't what you were shown");
    approvals.answer(id, true, seal);
    await allowed;

    const taken = change();
    await waiting();
    now = { assistant: "read", target: "north" };
    tell();
    await expect(taken).rejects.toThrow("has changed Shop");

    now = { assistant: "ask", target: "north" };
    const moved = change();
    const question = await waiting();
    // The change hasn't been announced yet.
    now = { assistant: "ask", target: "south" };
    approvals.answer(question.id, true, question.seal);
    await expect(moved).rejects.toThrow("has changed Shop");

    now = { assistant: "ask", target: "north" };
    const copied = change();
    await waiting();
    source = { target: "copies" };
    tell();
    await expect(copied).rejects.toThrow("has changed Copies");

    // Nothing is passed on that was still being read when the user took the access away.
    const read = gate.read({ id: "a", name: "Shop", assistant: "read" }, call, {}, async () => {
        now = { target: "north" };
        return { answer: "rows" };
    });
    await expect(read).rejects.toThrow("hasn't opened Shop");
    expect(done).toEqual(["ran"]);
});
