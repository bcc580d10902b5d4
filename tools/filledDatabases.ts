// Databases on the tests' real servers and in SQLite files, with content that is hard to copy.
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll } from "vitest";
import type { Target } from "../backend/connections/savedConnection.ts";
import { askSession } from "../backend/metaInfo/askSession.ts";
import type { Cell } from "../backend/sessions/engineSession.ts";
import { openEngineSession } from "../backend/sessions/openEngineSession.ts";
import type { EngineId } from "../language/engines.ts";
import { databaseServer, onMysql } from "./databaseServers.ts";

/**
 * Both lookups run at the same time, and a module that imports this one waits until they have
 * finished. Either result can be undefined, which the code below takes to mean that there is no
 * such server: its engine is then left out of `testedEngines`, and its port stays undefined in
 * `serverOf`.
 */
const [postgresql, mariadb] = await Promise.all([databaseServer("postgresql"), databaseServer("mariadb")]);
/**
 * Made once, while the module loads. `mkdtempSync` appends random characters to the prefix, so
 * test processes that run side by side get separate folders and can use the same database names
 * for their SQLite files. `nameOf` builds its paths in here.
 */
export const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
// Registers a hook at the top level, so this module has to be imported while Vitest collects a
// test file, not from an ordinary script. Only the folder with the SQLite files goes away here;
// databases that `original` creates on a server are not dropped by it.
afterAll(() => rmSync(folder, { recursive: true, force: true }));

export const hasPostgresql = postgresql !== undefined;
/**
 * SQLite needs no server, so it is always in the list, at the end. With only the MariaDB lookup
 * successful, the list is `["mysql", "sqlite"]`. The `as const` keeps the names as literal types;
 * as plain strings they would not fit `EngineId[]`. The id `mysql` stands for both MySQL and
 * MariaDB, and `onMysql` selects the statements that suit the server.
 */
export const testedEngines: EngineId[] = [...(postgresql ? (["pgsql"] as const) : []), ...(mariadb ? (["mysql"] as const) : []), "sqlite"];

/**
 * What a test needs to judge a copy. The `exact` queries only read, whereas those in `next` add
 * rows or advance sequences, so an `exact` query that runs after them sees other content than
 * before. In SQLite, customer 9 is inserted and deleted, and `autoincrement` still continues with
 * 10; a copy that only looked at the highest remaining id, 2, would continue with 3. In
 * PostgreSQL, `app.free` has given 100, 95 and 90, so the next value is 85.
 */
export interface Filled {
    /**
     * One statement per entry, run in this order and in one session. `lines` splits at line breaks
     * and not at semicolons, so a trigger body may contain semicolons, but a statement may not
     * span two lines. `String.raw` passes backslashes on unchanged: `\n` in a note reaches the
     * server as two characters and is interpreted there, while a real line break would tear the
     * statement apart. Backticks would end the template, so the MySQL names that need them are
     * inserted with `${...}`.
     */
    texts: readonly string[];
    /** Queries that have the same results in the copy. */
    exact: string[];
    /** Statements that show where a counter continues, by the result of the last one. */
    next: string[][];
}

/** Structures that are hard to fill, and values that tend to change on the way. */
/** One statement on each line. */
const lines = (text: string): string[] => text.trim().split("\n");

/**
 * The order of the statements matters. Each `spoil` trigger comes after the rows of its table, so
 * the original notes are intact, and a copy that creates the trigger before it fills the table
 * shows `spoilt` instead. Tables `a` and `b` refer to each other, so `a` starts with null and gets
 * its reference once `b` has a row. `NO_AUTO_VALUE_ON_ZERO` must be set before customer 0 is
 * inserted, or the server would assign another id and the references to 0 would fail. The 60 days
 * in `app.parts` fall half into `parts_25` and half into `parts_rest`, which `tableoid` reveals.
 */
export const filled: Partial<Record<EngineId, Filled>> = {
    pgsql: {
        texts: lines(String.raw`
create schema app
create type app.mood as enum ('sad', 'ok')
create type app.place as (x double precision, mood app.mood)
create type app.span as range (subtype = numeric)
create text search configuration app.de (copy = german)
create table app.texts (body text, words tsvector generated always as (to_tsvector('app.de', body)) stored)
insert into app.texts values ('Die Häuser')
create domain app.email as text check (value like '%@%')
create sequence app.free start 100 increment -5 minvalue -1000 maxvalue 100
select nextval('app.free') from generate_series(1, 3)
create table app.customer (id int generated always as identity primary key, mail app.email, moods app.mood[], at app.place, friend int references app.customer)
insert into app.customer (mail, moods, at) values ('a@b', '{sad,ok}', row(0.1, 'ok')), ('c@d', null, null)
update app.customer set friend = 3 - id
create table app.orders (id bigserial primary key, customer int not null references app.customer, net numeric(20, 4), gross numeric generated always as (net * 1.2) stored, made timestamptz, doc jsonb, raw bytea, ratio real, note text, during tstzrange, exclude using gist (during with &&))
insert into app.orders (customer, net, made, doc, raw, ratio, note) select 1 + i % 2, i / 7.0, '2026-03-29 01:59:59.123456+00'::timestamptz + i * interval '1 minute', jsonb_build_object('i', i), decode(lpad(to_hex(i), 8, '0'), 'hex'), i / 3.0, E'a\tb\\n\r\n' || i from generate_series(1, 3000) i
insert into app.orders (customer, net, ratio, note, made, during) values (1, 'NaN', '-Infinity', '', 'infinity', '[2026-01-01,)')
delete from app.orders where id > 2990
create index on app.orders (lower(note), made desc)
create table app.a (id int primary key, b int)
create table app.b (id int primary key, a int references app.a deferrable initially deferred)
alter table app.a add foreign key (b) references app.b
with x as (insert into app.a values (1, null) returning id) insert into app.b select 1, id from x
update app.a set b = 1
create table app.parts (id int generated always as identity, day date not null, primary key (id, day)) partition by range (day)
create table app.parts_25 partition of app.parts for values from ('2025-01-01') to ('2026-01-01')
create table app.parts_rest partition of app.parts default
insert into app.parts (day) select '2025-12-01'::date + i from generate_series(1, 60) i
create table app.base (id int, note text)
create table app.child (extra int) inherits (app.base)
insert into app.base values (1, 'base')
insert into app.child values (2, 'child', 3)
create table app.none ()
create table app.swapped (id int primary key deferrable, n int)
insert into app.swapped values (2, 1), (1, 2)
create table app."Odd "".name" ("select" int, kind regclass)
insert into app."Odd "".name" values (1, 'app.orders')
create materialized view app.per_customer as select customer, count(*) as n, sum(net) as net from app.orders group by customer
create unique index on app.per_customer (customer)
create materialized view app.all_of_them as select sum(n) from app.per_customer
create function app.spoil() returns trigger language plpgsql as $$ begin new.note := 'spoilt'; return new; end $$
create function lower_one(text) returns text language sql immutable as 'select lower($1)'
create function called(text) returns text language sql immutable as 'select lower_one($1)'
create table app.found (name text check (called(name) <> ''), key text generated always as (called(name)) stored)
insert into app.found values ('Ada')
create trigger spoil before insert on app.orders for each row execute function app.spoil()
create rule quiet as on insert to app.base do instead nothing
alter table app.base enable row level security
alter table app.base force row level security
comment on column app.orders.net is 'before tax'`),
        exact: [
            "select * from app.customer order by id",
            "select o::text from app.orders o order by id",
            "select tableoid::regclass, id, day from app.parts order by id",
            "select last_value from app.parts_id_seq",
            "select tableoid::regclass, * from app.base order by id",
            'select * from app."Odd "".name"',
            "select * from app.swapped order by id",
            "select * from app.per_customer order by 1",
            "select * from app.all_of_them",
        ],
        next: [
            ["select nextval('app.free')"],
            ["insert into app.orders (customer) values (1) returning id, note"],
            ["insert into app.customer (mail) values ('e@f') returning id"],
        ],
    },
    mysql: {
        texts: lines(
            onMysql
                ? String.raw`
set cte_max_recursion_depth = 5000, sql_mode = 'NO_AUTO_VALUE_ON_ZERO,ALLOW_INVALID_DATES'
create table customer (id int auto_increment primary key, mail varchar(90) unique check (mail <> 'it''s, ('), friend int, kind enum('a','it''s','b,c'), tags set('x','y'), size int as (length(mail)) stored not null, foreign key (friend) references customer (id))
insert into customer (id, mail, friend, kind, tags) values (0, 'zero', 0, 'it''s', 'x,y'), (7, 'ä', 0, null, '')
create table orders (id bigint unsigned auto_increment primary key, customer int not null, net decimal(30, 10), gross decimal(30, 10) as (net * 1.2) stored, made timestamp(6) null, day date, hour time(3), doc json, raw varbinary(90), flags bit(10), yes bit(1), ratio float, exact double, note text character set utf8mb4, place point, shape geometry srid 4326, vec vector(2), code binary(16) default (uuid_to_bin(uuid())), y year, padded int(8) zerofill, hidden int default 5 invisible, key (note(20)), key ((left(note, 9))), fulltext key words (note), fulltext key signs (note) with parser ngram, constraint of_customer foreign key (customer) references customer (id) on delete cascade)
insert into orders (customer, net, made, day, hour, doc, raw, flags, yes, ratio, exact, note, place, shape, vec, y, padded, hidden) with recursive s (seq) as (select 1 union all select seq + 1 from s where seq < 3000) select 7 * (seq % 2), seq / 7, timestamp '2026-03-29 00:59:59.123456' + interval seq minute, '2026-02-28', '-12:30:00.5', json_object('i', seq, 'q', '"\\'), unhex(lpad(hex(seq), 8, '0')), seq % 1024, seq % 2, seq / 3, seq / 3, concat('it''s \\ \n', char(0), '€😀', seq), point(seq, 0.1), st_geomfromtext('linestring(48 11, 49 12)', 4326), to_vector('[0.1,-3]'), 2026, seq, seq from s
insert into orders (customer, day, note) values (0, '0000-00-00', ''), (0, '2026-02-31', null)
delete from orders where id > 2990
create table a (id int primary key, b int)
create table b (id int primary key, a int, foreign key (a) references a (id))
alter table a add foreign key (b) references b (id)
insert into a values (1, null)
insert into b values (1, 1)
update a set b = 1
create table ${"`Odd ``.name`"} (${"`select`"} int) engine=MyISAM
insert into ${"`Odd ``.name`"} values (1), (1)
create table parts (id int primary key) partition by hash (id) partitions 3
insert into parts values (1), (2), (3)
set sql_generate_invisible_primary_key = on
create table no_key (word varchar(9))
set sql_generate_invisible_primary_key = off
insert into no_key values ('a'), ('a')
create function tax(net decimal(10, 2)) returns decimal(10, 2) deterministic return net * 0.2
create view taxed as select id, tax(net) as tax from orders
create trigger spoil before insert on orders for each row set new.note = 'spoilt'
create event tidy on schedule every 1 day starts '2030-01-01 00:00:00' disable do delete from a where id < 0`
                : String.raw`
create sequence free start with 100 increment by -5 minvalue -1000 maxvalue 100 nocache
select nextval(free)
set sql_mode = 'NO_AUTO_VALUE_ON_ZERO,ALLOW_INVALID_DATES'
create table customer (id int auto_increment primary key, mail varchar(90) unique check (mail <> 'it''s, ('), friend int, kind enum('a','it''s','b,c'), tags set('x','y'), size int as (length(mail)) stored, foreign key (friend) references customer (id))
insert into customer (id, mail, friend, kind, tags) values (0, 'zero', 0, 'it''s', 'x,y'), (7, 'ä', 0, null, '')
create table orders (id bigint unsigned auto_increment primary key, customer int not null, net decimal(30, 10), gross decimal(30, 10) as (net * 1.2) stored, made timestamp(6) null, day date, hour time(3), doc json, raw varbinary(90), flags bit(10), yes bit(1), ratio float, exact double, note text character set utf8mb4, place point, code uuid, ip inet6, y year, padded int(8) zerofill, hidden int invisible default 5, key (note(20)), fulltext key words (note), constraint of_customer foreign key (customer) references customer (id) on delete cascade)
insert into orders (customer, net, made, day, hour, doc, raw, flags, yes, ratio, exact, note, place, code, ip, y, padded, hidden) select 7 * (seq % 2), seq / 7, timestamp '2026-03-29 00:59:59.123456' + interval seq minute, '2026-02-28', '-12:30:00.5', json_object('i', seq, 'q', '"\\'), unhex(lpad(hex(seq), 8, '0')), seq % 1024, seq % 2, seq / 3, seq / 3, concat('it''s \\ \n', char(0), '€😀', seq), point(seq, 0.1), uuid(), '::1', 2026, seq, seq from seq_1_to_3000
insert into orders (customer, day, note) values (0, '0000-00-00', ''), (0, '2026-02-31', null)
delete from orders where id > 2990
create table a (id int primary key, b int)
create table b (id int primary key, a int, foreign key (a) references a (id))
alter table a add foreign key (b) references b (id)
insert into a values (1, null)
insert into b values (1, 1)
update a set b = 1
create table ${"`Odd ``.name`"} (${"`select`"} int) engine=Aria
insert into ${"`Odd ``.name`"} values (1), (1)
create table parts (id int primary key) partition by hash (id) partitions 3
insert into parts values (1), (2), (3)
create function tax(net decimal(10, 2)) returns decimal(10, 2) deterministic return net * 0.2
create view taxed as select id, tax(net) as tax from orders
create trigger spoil before insert on orders for each row set new.note = 'spoilt'
create event tidy on schedule every 1 day starts '2030-01-01 00:00:00' disable do delete from a where id < 0`,
        ),
        exact: [
            "select * from customer order by id",
            "select *, hidden, ratio + 0e0, hex(note), hex(flags) from orders order by id",
            "select * from a",
            "select * from `Odd ``.name`",
            "select * from parts order by id",
            "select * from taxed order by id",
            ...(onMysql ? ["select my_row_id, word from no_key"] : []),
        ],
        next: [
            ...(onMysql ? [] : [["select nextval(free)"]]),
            ["insert into orders (customer) values (7)", "select id, note from orders order by id desc limit 1"],
            ["insert into customer (mail) values ('next')", "select max(id) from customer"],
        ],
    },
    sqlite: {
        texts: lines(String.raw`
create table customer (id integer primary key autoincrement, mail text collate nocase unique, friend int references customer)
insert into customer values (1, 'A', 2), (2, 'b', 1), (9, 'gone', null)
delete from customer where id = 9
create table orders (id integer primary key, customer int not null references customer, net, gross as (net * 2) stored, note text)
with recursive n(i) as (select 1 union all select i + 1 from n where i < 51000) insert into orders select i, 1 + i % 2, case i % 5 when 0 then i when 1 then i / 3.0 when 2 then 'it''s ' || i when 3 then x'00ff' else null end, char(0) || i from n
insert into orders values (9223372036854775807, 1, 326335020369620480, 1e999)
create index by_net on orders (net desc) where net > 0
create table plain (v any)
insert into plain values (1), (1), ('1'), (1.0), ('')
delete from plain where rowid = 1
create table two (a int, b text, primary key (b, a)) without rowid
insert into two values (1, 'x'), (2, 'X')
create table named (rowid text, _rowid_ text, oid text)
insert into named values ('a', 'b', 'c')
create table "Odd "".name" ("select" int)
create virtual table words using fts5(body, title)
insert into words (rowid, body, title) values (5, 'quick brown fox', 'one'), (77, 'lazy dog', 'two')
create view v as select id, net from orders
create trigger spoil after insert on orders begin update orders set note = 'spoilt' where id = new.id; end
pragma user_version = 42`),
        exact: [
            "select * from customer",
            "select id, customer, typeof(net), net, gross, hex(note) from orders",
            "select rowid, typeof(v), v from plain",
            "select * from two",
            "select * from named",
            "select rowid, body from words where words match 'dog'",
            "pragma user_version",
            "pragma integrity_check",
        ],
        next: [["insert into customer (mail) values ('next') returning id"]],
    },
};

/** The connection for creating databases. */
export function serverOf(engine: EngineId): Target {
    // The part that all engines share. The name doubles as the id, and the secrets below stay
    // empty, so no password is handed over: the servers must let these users in from this machine
    // without one.
    const local = { id: engine, name: engine, engine, tls: "off", host: "127.0.0.1" } as const;
    // A new database can only be created from a session in one that exists already, hence
    // `postgres` and `test`. The cast hides that `engine` may be `sqlite`: the lookup then gives
    // undefined, and spreading undefined adds nothing, so the connection consists of the shared
    // part alone until `within` adds the file.
    const own = {
        pgsql: { port: postgresql?.port, user: "postgres", database: "postgres" },
        mysql: { port: mariadb?.port, user: "root", database: "test" },
    }[engine as "pgsql" | "mysql"];
    return { connection: { ...local, ...own } as Target["connection"], secrets: {} };
}

/**
 * Points the connection of `serverOf` at one database. For SQLite, `name` has to be the path of
 * the file, as `nameOf` returns it; for the others it is the plain name. With `pgsql` and `shop`,
 * port and user stay as they are, and `shop` replaces `postgres` because the later property wins
 * in the spread.
 */
export function within(engine: EngineId, name: string): Target {
    const { connection, secrets } = serverOf(engine);
    return { connection: { ...connection, ...(engine === "sqlite" ? { file: name } : { database: name }) }, secrets };
}

/** Runs statements and returns the rows of the last one. */
export async function ask(target: Target, ...texts: string[]): Promise<Cell[][]> {
    // All statements of a call share this session, which is why a `set sql_mode` at the start of a
    // list still applies to the inserts after it. Another call opens another session and starts
    // with the server's defaults.
    const session = await openEngineSession(target, () => {});
    try {
        // Overwritten by every statement, so only the last result survives. A call without
        // statements returns this empty list.
        let rows: Cell[][] = [];
        // Strictly one after the other, as later statements rely on the tables, rows and settings
        // of earlier ones.
        for (const text of texts) {
            // A list can have dozens of statements, and a server's message alone seldom tells
            // which of them failed, so the statement's text is appended. The original error stays
            // available as `cause`. Throwing ends the loop: the remaining statements do not run,
            // and what earlier ones did is not undone here.
            rows = await askSession(session)({ text }).catch((error: Error) => {
                throw new Error(`${error.message} in ${text}`, { cause: error });
            });
        }
        return rows;
    } finally {
        // Runs after a failure too, and is awaited, so the caller gets its rows or the error only
        // after closing has finished.
        await session.close();
    }
}

/** A database's name, or the path of its file. */
export const nameOf = (engine: EngineId, name: string): string => (engine === "sqlite" ? join(folder, `${name}.db`) : name);

/** Creates a database and runs the statements in it. */
export async function original(engine: EngineId, name: string, texts: readonly string[]): Promise<Target> {
    // SQLite has no statement that creates a database; there, a database is simply a file.
    if (engine === "sqlite") {
        // SQLite accepts an empty file as a database without tables. A file that already has this
        // name is emptied first, so using a name again starts afresh, whereas `create database`
        // below fails if the name is taken.
        writeFileSync(nameOf(engine, name), "");
    } else {
        // The name goes into the statement without quotes, so it has to be a plain identifier, and
        // in lower case: PostgreSQL would turn `Shop` into `shop` here, while the connection made
        // below would ask for `Shop`.
        await ask(serverOf(engine), `create database ${name}`);
    }
    const target = within(engine, nameOf(engine, name));
    // Needs a session of its own, because the one that created the database was connected to
    // another one. If a statement fails, the promise rejects and no target is returned, so a
    // caller that receives one can rely on the complete content.
    await ask(target, ...texts);
    return target;
}
