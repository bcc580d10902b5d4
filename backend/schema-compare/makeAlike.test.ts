/*
 * Compares, plans and changes schemas in test databases of each available engine, and checks that
 * one database ends up like another. Most tests take the same path: make two databases from lists
 * of statements, read and compare both schemas, plan changes for everything unequal, run the plan
 * and compare again, where an empty list means success. Others stop at the plan and look at its
 * steps or at what it leaves out. The tests share the databases opened at the top, and some add
 * logins to its connection map, so that a name given to `within` may stand for a login, too.
 */
import { afterAll, expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { exampleSchemas } from "../../tools/exampleSchemas.ts";
import { onMysql } from "../../tools/databaseServers.ts";
import { openTestDatabases } from "../../tools/testDatabases.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import { runSteps, structureNumber } from "../table-designer/runSteps.ts";
import { planChanges } from "./changePlan.ts";
import type { ComparedPair } from "./changeScope.ts";
import { normalizeCompareOptions } from "./compareOptions.ts";
import { compareSchemas } from "./schemaComparison.ts";
import { readSchema } from "./schemaReading.ts";

/**
 * This has to finish while the file loads, because `test.each` and `test.runIf` below need
 * `engines` at once to decide which tests exist.
 */
const databases = await openTestDatabases();
const { engines, make, run, within } = databases;
afterAll(databases.end);

/**
 * Makes one statement of each line, so a statement in these texts can't span two lines. Blank
 * lines are dropped, and an empty text gives an empty list.
 */
const lines = (text: string): string[] => text.trim().split("\n").filter(Boolean);
/** Except for a broken view: a script that creates one is rolled back. */
const everything = (engine: EngineId): string[] => lines(exampleSchemas[engine]!.replace(/^create view gone.*$/m, ""));

/**
 * Reads both sides and compares them. `pair` and `taken` are what `planChanges` expects, with
 * every unequal object ticked, and `told` is for expectations. Words are chosen from the target's
 * view: a table that only the source has becomes "missing table newer", one that only the target
 * has "extra table none". Sorting makes the result independent of the order in which the
 * comparison finds objects.
 */
async function compared(engine: EngineId, ask: AskRows, askOther: AskRows) {
    const { schema: target } = await readSchema(engine, ask, () => {});
    const { schema: source } = await readSchema(engine, askOther, () => {});
    const found = await compareSchemas(engine, { schema: target, ask }, { schema: source, ask: askOther }, normalizeCompareOptions());
    const unequal = found.objects.filter(({ state }) => state !== "equal");
    const told = unequal.map(({ kind, name, state }) => `${state} ${kind} ${name}`).toSorted();
    return { pair: { target, source, sameness: found.sameness }, taken: new Set(unequal.map(({ key }) => key)), told };
}

/**
 * The calls are nested because the comparison asks both databases, so both connections must be
 * open until it is done.
 */
const compare = (engine: EngineId, target: string, source: string): Promise<string[]> =>
    within(target, (ask) => within(source, async (askOther) => (await compared(engine, ask, askOther)).told));

/** The differences that are left after everything different has been made alike. */
async function makeAlike(engine: EngineId, target: string, source: string): Promise<string[]> {
    await within(target, (ask) =>
        within(source, async (askOther) => {
            const { pair, taken } = await compared(engine, ask, askOther);
            // Two databases that are already alike would pass the last comparison without any step
            // being run, so this makes sure that there is something to do.
            expect(taken.size).toBeGreaterThan(0);
            // Takes the first cell of the first row, so [["3"]] becomes 3. The planner can thus
            // look at the rows that the target really has.
            const count = async (text: string): Promise<number> => Number((await ask({ text }))[0]?.[0]);
            const { ahead, steps, left, lacking } = await planChanges(engine, pair, taken, { ask, count });
            // A plan may leave out changes that it considers impossible. Here none may be left
            // out, or the databases couldn't become alike.
            expect([left, lacking]).toEqual([[], []]);
            // Callers of a session may pass bare text or an object with the text, while `ask` only
            // takes the object.
            const rows = (statement: string | { text: string }) => ask(typeof statement === "string" ? { text: statement } : statement);
            // Offers just these three members of a session, hence the cast. If `runSteps` or
            // `structureNumber` comes to use another one, it must be added here.
            const session = { rows, query: rows, isLost: () => false } as unknown as BackendSession;
            // The order matters: `ahead` is run to its end before the first of `steps` starts.
            for (const part of [ahead, steps]) {
                // Read again for each part, because `ahead` may itself have changed the structure,
                // and a number from before it would no longer fit.
                const structure = await structureNumber(session, engine);
                // `runSteps` gives undefined if everything went well, so anything else fails the
                // test. The signal is never aborted.
                expect(await runSteps(session, engine, part, new AbortController().signal, () => {}, structure)).toBeUndefined();
            }
        }),
    );
    // Reads both databases afresh, so the result rests on what the server now holds and not on
    // what the plan promised.
    return compare(engine, target, source);
}

// The first round creates everything, the second drops everything. The third database is needed
// because the first round fills `empty`: the way back needs a source that has stayed empty.
test.each(engines)("an empty database becomes like one with one of everything, and empty again: %s", async (engine) => {
    const full = await make(engine, "has_all", everything(engine));
    const empty = await make(engine, "was_empty");
    const stays = await make(engine, "stays_empty");
    expect(await makeAlike(engine, empty, full)).toEqual([]);
    expect(await makeAlike(engine, empty, stays)).toEqual([]);
});

/** Changes as a user would make them by hand: one of each kind, one statement a line. */
const changes: Partial<Record<EngineId, string>> = {
    pgsql: String.raw`
drop trigger touch on app.orders
drop materialized view app.mat
drop view app.a_second
drop view app.z_first
alter table app.orders drop column virt, drop column gross
alter table app.orders add column note varchar(40) default 'x', add column state2 text check (state2 in ('a', 'b')), alter net type numeric(14,2), alter code type text, drop column iv, alter customer drop not null, alter bits set not null
alter table app.orders add constraint in_list check (flags[1] in ('x', 'y')), drop constraint positive, set (fillfactor = 80), reset (autovacuum_enabled)
alter table app.orders rename constraint busy to busy_days
alter table app.orders alter small type integer, alter doc set default '{"a": 1}'
drop index app.orders_tags
create index orders_state on app.orders (state) where state in ('a', 'b')
alter index app."Mixed Case" rename to mixed
comment on table app.orders is null
comment on column app.orders.code is 'its code'
alter type app.mood add value 'angry' after 'sad'
alter type app.place add attribute w integer cascade, drop attribute y cascade
alter domain app.email drop constraint has_at
alter domain app.email add constraint longer check (length(value) > 3 and value in ('a@b', 'c@d'))
alter domain app.email set default 'c@d'
alter sequence app.free increment 3 maxvalue 500 no cycle
create or replace function app.tax(amount integer) returns integer language sql immutable as 'select amount / 6'
drop function app.last_order()
create function app.last_order() returns integer language sql stable as 'select max(id) from app.orders'
create view app.z_first as select o.id, o.code, sum(l.net) s from app.orders o join app.orders l on l.parent = o.id group by o.id
create view app.a_second with (security_barrier) as select *, app.tax(1) t, 1 as more from app.z_first
comment on view app.a_second is 'other'
create materialized view app.mat as select code, count(*) n, max(net) from app.orders where code in ('a', 'b') group by code
create trigger touch before update on app.orders for each row when (new.code in ('a', 'b')) execute function app.touch('c')
alter table app.orders enable trigger off
drop policy mine on app.fast
create policy mine on app.fast for select to public using (id in (1, 2))
alter table app.fast set logged, force row level security, add constraint fast_key primary key (id)
alter table app.a add constraint b_once unique (b)
alter table app.b drop constraint b_a_fkey, add foreign key (a) references app.a (b) on delete cascade, alter a type bigint
alter table app.parts add column more text
create index on app.parts (more)
drop table app.none
create table app.newer (id serial primary key, mood app.mood default 'sad', word varchar(10) check (word in ('a', 'b')), o integer references app.orders)
create view app.of_newer as select n.*, o.note from app.newer n join app.orders o on o.id = n.o where word in ('a', 'b')
drop statistics app.st
alter extension hstore set schema "Other schema"
alter table app."Weird ""Name.x" alter "select" set generated by default set increment by 3`,
    mysql: String.raw`
alter table t add column note varchar(40) default 'x' after id, modify z varchar(80) not null default 'y', drop column y, drop constraint named, add constraint named check (z <> 'other'), row_format=dynamic key_block_size=0, comment='new'
alter table t drop index pre, add index pre (n), add unique key (ti, id), modify fl float comment 'f'
alter table a drop foreign key a_ibfk_1, modify b bigint, drop index b
alter table b drop foreign key ${"`to a`"}
alter table b add constraint to_a foreign key (a) references selfie (id)
alter table selfie drop foreign key selfie_ibfk_1
alter table mem engine=InnoDB
alter table parts add column more int
alter table parts reorganize partition p1 into (partition p24 values less than ('2025-01-01'), partition p1 values less than maxvalue)
${
    onMysql
        ? String.raw`alter table t drop index fx, add index fx ((upper(z))), drop check loose, add constraint loose check (n < 5), alter index ign visible
alter table t drop index ng, drop index ft, add fulltext key ft (z) with parser ngram
alter table t add fulltext key ng (txt)
alter table bytes add column ${"`Länge`"} int, add check (${"`Länge`"} > ${"`Größe`"}), alter bb set default 'b\0'
alter table no_key add column more int
drop table fast`
        : `set system_versioning_alter_history = keep
alter table ver add column more int
alter sequence free increment by 3
drop table aria`
}
create table newer (id int auto_increment primary key, t bigint, constraint of_t foreign key (t) references t (id) on delete cascade)
drop function tax
create function tax(amount decimal(10,2), more int) returns decimal(10,2) deterministic return amount * 0.3
create or replace view z_first as select id, n as ${"`odd ``col`"}, tax(n, 1) as tax, 'x' as lit from t where z like 'a%'
drop trigger tr2
drop trigger tr1
create trigger tr1 before insert on t for each row begin set new.n = new.n + 2; end
alter event ev comment 'other'
drop view a_second`,
    sqlite: String.raw`
alter table two add column d text default 'x'
alter table untyped rename column b to bee
drop index i1
create index i1 on t (n desc) where n > 1
drop view v
create view v as select id, n, m from t where n > 0
drop trigger tr
create trigger tr after update of n on t when new.n > 1 begin update t set m = 'y' where id = new.id; end
create trigger another after insert on t begin select 1; end
drop table intdesc
drop table st
create table st (id integer primary key, v any not null default 1, w integer check (w in (1, 2)), t integer references t (id) on delete cascade) strict
create table newer (id integer primary key, t int references t)
create view of_newer as select * from newer`,
};

/** The differences that a comparison finds afterwards. */
const differences: Partial<Record<EngineId, string>> = {
    pgsql: `
different extension hstore
different function last_order
different function tax
different materialized view mat
different policy mine
different sequence free
different table Weird "Name.x
different table a
different table b
different table fast
different table orders
different table parts
different trigger off
different trigger touch
different type email
different type mood
different type place
different view a_second
extra statistics st
extra table none
missing sequence newer_id_seq
missing table newer
missing view of_newer`,
    mysql: `
different event ev
different function tax${onMysql ? "" : "\ndifferent sequence free"}
different table a
different table b${onMysql ? "\ndifferent table bytes" : ""}
different table mem${onMysql ? "\ndifferent table no_key" : ""}
different table parts
different table selfie
different table t${onMysql ? "" : "\ndifferent table ver"}
different trigger tr1
different view z_first
extra table ${onMysql ? "fast" : "aria"}
extra trigger tr2
extra view a_second
missing table newer`,
    sqlite: `
different table st
different table t
different table two
different table untyped
different trigger tr
different view v
extra table intdesc
extra trigger vi
missing table newer
missing trigger another
missing view of_newer`,
};

/** Rows that fit both structures, and a query that finds them in both. */
const rows: Partial<Record<EngineId, { made: string; asked: string }>> = {
    pgsql: {
        made: `
insert into app.a values (1), (2)
insert into app.b values (1, 1)
update app.a set b = 1 where id = 1
insert into app.child values (5, 'x')
insert into app.fast values (7)`,
        asked: "select a.id, a.b, b.a, c.note, c.extra, f.id from app.a left join app.b on b.id = a.b, app.child c, app.fast f order by 1",
    },
    mysql: {
        made: `
insert into selfie (id) values (1)
insert into a values (1, null), (2, null)
insert into b values (1, 1)
update a set b = 1 where id = 1
insert into mem values (5)`,
        asked: "select a.id, a.b, b.a, mem.id from a left join b on b.id = a.b, mem order by 1",
    },
    sqlite: {
        made: `
insert into t (id, n, m) values (1, 1, 'x'), (2, 2, 'y')
insert into st values (1, 'any', 1)
insert into two (a, b) values (1, 'x')
insert into untyped values (1, 2, 3)`,
        asked: "select t.id, t.n, t.m, t.s, st.id, st.v, two.a, two.b, untyped.a, untyped.c from t, st, two, untyped order by 1",
    },
};

// All three databases start the same. `other` is then changed, `one` is made like it and
// afterwards like `first`, which nobody touches, so that each change is also tried in the opposite
// direction: what was added must be dropped, and what was dropped must be created again.
test.each(engines)("a database becomes like another one in which something of each kind was changed, and back: %s", async (engine) => {
    const one = await make(engine, "one", everything(engine));
    const other = await make(engine, "other", everything(engine));
    const first = await make(engine, "first", everything(engine));
    // Shows that two databases made from the same statements count as equal, so all differences
    // found below come from `changes`.
    expect(await compare(engine, one, other)).toEqual([]);
    await run(other, lines(changes[engine]!));
    // The found differences are sorted by character codes, so the expected ones must be listed
    // that way: capitals come before small letters, as in `Weird "Name.x` before `a`.
    expect(await compare(engine, one, other)).toEqual(lines(differences[engine]!));
    const { made, asked } = rows[engine]!;
    // The rows are inserted before the structure changes, so a plan that recreated a table without
    // carrying its rows over would lose them.
    await run(one, lines(made));
    const kept = await within(one, (ask) => ask({ text: asked }));
    // The query joins two rows of one table with a single row of each other one, which gives two
    // rows. Without this check, a query that finds nothing would be equal before and after, and
    // prove nothing about kept rows.
    expect(kept).toHaveLength(2);
    expect(await makeAlike(engine, one, other)).toEqual([]);
    expect(await within(one, (ask) => ask({ text: asked }))).toEqual(kept);
    expect(await makeAlike(engine, one, first)).toEqual([]);
    expect(await within(one, (ask) => ask({ text: asked }))).toEqual(kept);
});

// Column `a` changes from integer to bigint and the enum loses 'sad'. PostgreSQL refuses to change
// the type of a column that a view uses, and `about` takes the enum as its parameter, so the views
// and that function must make way for a while. What was granted on them would vanish with them
// unless the plan restores it.
test.runIf(engines.includes("pgsql"))("views and functions that were in the way keep their owners and their rights", async () => {
    const tables = [
        "create view v as select a from t",
        "create view w as select * from v",
        "create function f() returns trigger language plpgsql as 'begin return new; end'",
        "create trigger acts instead of insert on v for each row execute function f()",
        "create rule too as on delete to v do instead nothing",
        "create function about(m mood) returns int language sql as 'select 1'",
    ];
    const source = await make("pgsql", "not_granted", ["create type mood as enum ('ok')", "create table t (a bigint, b text)", ...tables]);
    // Sets rights of several kinds: on a whole view with the option to pass them on, on a single
    // column, and on a function whose default right for everybody is revoked. `w` reads `t` only
    // through `v`, so it also covers views that depend on the change indirectly.
    const target = await make("pgsql", "granted", [
        "create type mood as enum ('sad', 'ok')",
        "create table t (a integer, b text)",
        ...tables,
        "create role reader",
        "create role owner",
        "grant select on w to reader with grant option",
        "grant update (a) on w to reader",
        "alter view w owner to owner",
        "revoke all on function about from public",
        "grant execute on function about to reader",
    ]);
    // Different owners and rights don't count as differences. The plan therefore can't take them
    // from the source, and must preserve what the target has.
    expect(await compare("pgsql", target, source)).toEqual(["different table t", "different type mood"]);
    // Returns the owner of `w`, the rights on it, those on its first column `a`, and those on the
    // function `about`, so that one comparison of rows covers them all.
    const who = () =>
        within(target, (ask) =>
            ask({
                text: `select relowner::regrole, relacl, attacl, (select proacl from pg_proc where proname = 'about')
                    from pg_class c join pg_attribute on attrelid = c.oid where relname = 'w' and attnum = 1`,
            }),
        );
    const granted = await who();
    expect(await makeAlike("pgsql", target, source)).toEqual([]);
    expect(await who()).toEqual(granted);
});

/**
 * `definer` is put right after "create". If it is empty, the server makes the login that runs the
 * statement the definer. `value` only serves to make the two sides differ.
 */
const programs = (definer: string, value: number): string[] => [
    `create ${definer} view v as select ${value} as one`,
    `create ${definer} procedure p() select ${value}`,
    `create ${definer} event e on schedule every 1 day disable do select ${value}`,
];

/**
 * Gives both sides the same version, so that the plan is made for it whichever server the tests
 * run on. The schemas were read before, and only the planner sees this version.
 */
const asOnMysql = ({ target, source, sameness }: ComparedPair): ComparedPair => ({
    target: { ...target, version: "8.0.36" },
    source: { ...source, version: "8.0.36" },
    sameness,
});

// To change a program or a view, it may have to be created again, which makes the current login
// its definer unless the statement names another one. The test plans the same changes with a login
// that has few rights and with the one that made the database, and runs them only with the latter.
test.runIf(engines.includes("mysql"))("changed views and programs keep their definers", async () => {
    const source = await make("mysql", "undefined", programs("", 2));
    const target = await make("mysql", "defined", ["create user boss", ...programs("definer = boss", 1)]);
    // This login may read, create and drop views and events in the target, but it has no right to
    // name somebody else as their definer.
    await run(target, ["create user maker@localhost", "grant select, show view, create view, event, drop on defined.* to maker@localhost"]);
    // Copies the target's connection with another user, so that "maker" leads to the same database
    // with fewer rights. The tests below add their logins in the same way.
    databases.connections.set("maker", { ...databases.connections.get(target), user: "maker" });
    const planOf = (login: string) =>
        within(login, (ask) =>
            within(source, async (askOther) => {
                const { pair, taken } = await compared("mysql", ask, askOther);
                // The plan is only looked at and not run, so every count of rows can simply be 0.
                return planChanges("mysql", asOnMysql(pair), taken, { ask, count: async () => 0 });
            }),
        );
    const { left, steps: checked } = await planOf("maker");
    // Each object is named by its kind's first letter, so `kind[0]` gives `v` for the view and `e`
    // for the event, and the keys follow from the kinds alone.
    expect(left).toEqual(
        ["view", "event"].map((kind) => ({
            key: JSON.stringify([kind, "", kind[0], ""]),
            why: expect.stringContaining("Your login becomes its definer"),
        })),
    );
    // The server may refuse to replace what others have defined, and should do so before anything has changed.
    expect(checked[0]?.sql).toBe("ALTER EVENT e ON COMPLETION NOT PRESERVE");
    const { steps } = await planOf(target);
    // If a statement between these two failed, the procedure would be missing.
    const at = steps.findIndex(({ sql }) => sql === "DROP PROCEDURE p");
    // The procedure must be created right after it is dropped, still with `boss` as its definer.
    // If no step dropped it, `at` would be -1 and the plan's first step would be tested here
    // instead.
    expect(steps[at + 1]?.sql).toMatch(/^CREATE DEFINER=`boss`@`%` PROCEDURE `p`/);
    expect(await makeAlike("mysql", target, source)).toEqual([]);
    // Asks for the view and the procedure, which explains the two rows below. A user created
    // without a host gets `%`, hence `boss@%`.
    const text = `select definer from information_schema.views where table_schema = database()
        union all select definer from information_schema.routines where routine_schema = database()`;
    expect(await within(target, (ask) => ask({ text }))).toEqual([["boss@%"], ["boss@%"]]);
});

/**
 * Builds a chain in which nearly everything hangs on the enum or on `t`: a check and an index
 * condition mention a value, a function takes the type, and view `two` reads view `one`. `heir`
 * inherits `note` but has a default of its own, which a new default of `t` would overwrite.
 */
const standing = (values: string, note: string, condition: string): string[] => [
    'create schema "audit"',
    `create type audit.mood as enum (${values})`,
    `create table t (id int primary key, m audit.mood, note text default '${note}', check (m <> 'sad'))`,
    "create index waiting on t (id) where m = 'ok'",
    "create table heir () inherits (t)",
    "alter table heir alter note set default 'its own'",
    "create function is_ok(audit.mood) returns boolean language sql immutable as 'select true'",
    `create view one as select id, m, note from t ${condition}`,
    `create view two as select id, note from one ${condition}`,
];

test.runIf(engines.includes("pgsql"))(
    "views, functions, conditions of indexes and inherited defaults survive changes of the objects that they need",
    async () => {
        const source = await make("pgsql", "stands", standing("'sad', 'ok'", "new", "where id > 1"));
        // The target differs in three ways at once: its enum has the additional value 'gone', the
        // default is 'old', and its views have no condition. Removing an enum value means
        // replacing the type, so everything that mentions the type is affected, although its own
        // text is the same on both sides.
        const target = await make("pgsql", "stood", standing("'sad', 'gone', 'ok'", "old", ""));
        expect(await makeAlike("pgsql", target, source)).toEqual([]);
    },
);

/** Typical changes, each in its own schema: the old form and the new one. */
const pgsqlCases: [now: string, wanted: string][] = [
    [
        "create text search configuration de (copy = german); create table t (x text, w tsvector generated always as (to_tsvector('de', x)) stored)",
        "create text search configuration de (copy = german); create table t (x text, w tsvector generated always as (to_tsvector('de', x)) stored); alter text search configuration de alter mapping for word with simple",
    ],
    ["create table tag (id serial primary key)", "create table tag (id serial primary key); alter table tag rename to community_tag"],
    ["create table t (id serial primary key)", "create table t (id int generated always as identity primary key)"],
    ["create table t (id int generated by default as identity primary key)", "create table t (id serial primary key)"],
    [
        "create table t (id serial primary key)",
        "create table t (id serial primary key); alter table t alter id drop default, alter id add generated always as identity",
    ],
    [
        "create table p (a int primary key, b int) partition by range (a); create index on p (b); create table q partition of p for values from (1) to (5); create table r (a int primary key, b int); create table s partition of p for values from (7) to (8)",
        "create table p (a int primary key, b int) partition by range (a); create table q (a int primary key, b int, c int); create table r partition of p for values from (1) to (5); create table s partition of p for values from (7) to (9)",
    ],
    [
        "create table p (a int primary key) partition by range (a); create table q partition of p for values from (1) to (9)",
        "create table p (a int primary key) partition by range (a); create table q partition of p for values from (1) to (5); create table r partition of p for values from (5) to (9)",
    ],
    ["create table t (a text)", "create sequence s; create table t (a text default 'A' || nextval('s')); alter sequence s owned by t.a"],
    [
        "create type m as enum ('a', 'b'); create table t (x m default 'a', y m[] default '{a}'); create index i on t (x) where x <> 'a'",
        "create type m as enum ('z', 'b'); create table t (x m default 'z', y m[] default '{z}'); create index i on t (x) where x <> 'z'",
    ],
    ...["a int", "b int"].map(
        (parameter, at, both): [string, string] =>
            [parameter, both[1 - at]!].map(
                (own) =>
                    `create function f(${own}) returns int language sql immutable as 'select $1'; create domain d as int check (f(value) > 0); create table t (x int default f(1), y d check (f(y) > 0), z int generated always as (f(y)) stored); create index on t (f(x)); create view v as select z from t`,
            ) as [string, string],
    ),
    ["create domain d as int; create table t (x d default 5)", "create domain d as text; create table t (x d default '5')"],
    [
        "create table p (a int); create table c (a int); create rule r as on insert to p do instead insert into c values (new.a)",
        "create table p (a int)",
    ],
    [
        "create table p (a int, b int, constraint u unique (a) include (b)); create table c (a int references p (a))",
        "create table p (a int, b int, constraint u unique (a)); create table c (a int references p (a))",
    ],
    ["create function f() returns int language sql as 'select 1'", "create procedure f() language sql as 'select 1'"],
    [
        "create table t (a int); create view w as select a from t",
        "create table s (a int); create view t as select a from s; create view w as select a from t",
    ],
    [
        "create table t (a int, b int); create index i on t (a); create index j on t (b)",
        "create table t (a int, b int); create index j on t (a); create index i on t (b)",
    ],
];

test.runIf(engines.includes("pgsql"))("objects that others need are made like the other side, too", async () => {
    // Builds one list of statements for each side: 0 takes the first text of every pair, 1 the
    // second. Each pair gets a schema of its own, such as `case_0`, so all of them can call their
    // table `t`. The search path set there holds for the statements that follow, up to the next
    // case. As the texts are split at "; ", no statement may contain that itself.
    const [now, wanted] = [0, 1].map((side) =>
        pgsqlCases.flatMap((texts, at) => [`create schema case_${at}`, `set search_path to case_${at}`, ...texts[side]!.split("; ")]),
    );
    const target = await make("pgsql", "needed_now", now);
    const source = await make("pgsql", "needed_then", wanted);
    // All cases are changed by a single plan, so it must also find an order that suits all of them
    // together.
    expect(await makeAlike("pgsql", target, source)).toEqual([]);
});

test.runIf(engines.includes("pgsql"))("a view that an older server writes differently is equal", async () => {
    const database = await make("pgsql", "releases", ["create table t (id int)", "create view v as select id from t where id > 1"]);
    await within(database, async (ask) => {
        const { schema } = await readSchema("pgsql", ask, () => {});
        // Turns "SELECT id" into "SELECT t.id" and "(id" into "(t.id", which means the same to the
        // server but is a different text. Only the definitions in memory change, and the database
        // keeps its view.
        const objects = schema.objects.map((object) =>
            object.kind === "view" ? { ...object, definition: object.definition.replace(/(?<=SELECT |\()id/g, "t.id") } : object,
        );
        // If the server wrote the view in a way that the pattern doesn't match, both sides would
        // be identical and the test would prove nothing.
        expect(objects).not.toEqual(schema.objects);
        // The source is the same database under an older version number. Its `ask` replaces every
        // statement that creates a temporary view with a division by zero, which fails, while the
        // target's `ask` still works. Equality must therefore be found with the target's help
        // alone.
        const source = {
            schema: { ...schema, objects, version: "15.1" },
            // This server can't convert the texts, so they stay as they are.
            ask: ({ text }: Parameters<AskRows>[0]) => ask({ text: text.replace(/create temp view[^]*/, "select 1 / 0") }),
        };
        const { objects: found } = await compareSchemas("pgsql", { schema, ask }, source, normalizeCompareOptions());
        expect(found.filter(({ state }) => state !== "equal")).toEqual([]);
    });
});

/**
 * Makes one program for each rule that applies while the binary log is on: a function that isn't
 * declared deterministic is refused, and a login without special rights can't create functions or
 * triggers at all.
 */
const reactions = (value: number): string[] => [
    "create table t (a int)",
    `create trigger tr before insert on t for each row set new.a = ${value}`,
    `create function f() returns int not deterministic return ${value}`,
    `create function g() returns int deterministic return ${value}`,
];

test.runIf(engines.includes("mysql"))("programs that the server wouldn't create again are never dropped", async () => {
    const target = await make("mysql", "logged", reactions(1));
    const source = await make("mysql", "unlogged", [
        ...reactions(2),
        "create user weaker@localhost",
        "grant all on logged.* to weaker@localhost",
    ]);
    databases.connections.set("weaker", { ...databases.connections.get(target), user: "weaker" });
    // The comparison is made once with the target's own login. Only the plan is repeated below, so
    // its results differ because of the login and nothing else.
    const { pair, taken } = await within(target, (ask) => within(source, (askOther) => compared("mysql", ask, askOther)));
    for (const [login, refused] of [
        [target, ["f"]],
        ["weaker", ["f", "g", "tr"]],
    ] as const) {
        const { left } = await within(login, (asLogin) => {
            // Answers the question for the binary log with 1, so that the test doesn't depend on
            // the server's settings. Everything else, such as questions about rights, is still
            // answered for the login in question.
            const ask: AskRows = async (statement) => (statement.text.startsWith("select @@log_bin") ? [["1"]] : asLogin(statement));
            return planChanges("mysql", pair, taken, { ask, count: async () => 0 });
        });
        // Picks the names of those objects that are left out because of the binary log, the third
        // part of each key. Objects left for other reasons don't count here.
        expect(left.flatMap(({ key, why }) => (why.includes("binary log") ? JSON.parse(key)[2] : [])).toSorted()).toEqual(refused);
    }
});

test.runIf(engines.includes("mysql"))("objects that a login may not read are never compared or dropped", async () => {
    const texts = [
        "create table t (a integer primary key, b integer, foreign key (b) references t (a) on delete cascade)",
        "create view v as select a from t",
        "create procedure p() select 1",
        "create trigger tr before insert on t for each row set new.a = 1",
    ];
    const target = await make("mysql", "seen", texts);
    const source = await make("mysql", "hidden", texts);
    // Each round leaves the login blind in another way: the first can't see triggers, the second
    // can, and the third may only read the table. None of them may see how the view is defined.
    for (const [at, rights] of ["select, execute on hidden.*", "select, trigger on hidden.*", "select on hidden.t"].entries()) {
        const user = `weak${at}`;
        await run(source, [`create user ${user}@localhost`, `grant ${rights} to ${user}@localhost`]);
        databases.connections.set(user, { ...databases.connections.get(source), user });
        // Tries the restricted login on both sides. As the source, an object that it can't read
        // might pass for one to drop; as the target, for one to create.
        const found = [await compare("mysql", target, user), await compare("mysql", user, target)];
        // The procedure and the view are unseen in every round, the trigger only without the right
        // to triggers. Table `t` isn't listed, as it can be read in each round and is equal. The
        // rights given to `expect` tell which round failed.
        const unseen = ["unseen procedure p", ...(rights.includes("trigger") ? [] : ["unseen trigger tr"]), "unseen view v"];
        expect(found, rights).toEqual([unseen, unseen]);
    }
});

// Both tables lack column `b`, but only the ordinary one can get it. The plan must explain why `v`
// stays as it is, and still contain the step for `t`, and no other.
test("impossible changes to a table are reported, and all others are made", async () => {
    const source = await make("sqlite", "virtual", ["create virtual table v using fts5(a, b)", "create table t (a integer, b text)"]);
    const target = await make("sqlite", "not_virtual", ["create virtual table v using fts5(a)", "create table t (a integer)"]);
    const plan = await within(target, (ask) =>
        within(source, async (askOther) => {
            const { pair, taken } = await compared("sqlite", ask, askOther);
            return planChanges("sqlite", pair, taken, { ask, count: async () => 0 });
        }),
    );
    expect(plan.left.map(({ why }) => why)).toEqual(["SQLite can't change a virtual table. Create a new one. It stays as it is."]);
    expect(plan.steps.map(({ sql }) => sql)).toEqual(["ALTER TABLE t ADD COLUMN b TEXT"]);
});

/**
 * The partition `low` takes ids from 0 to 4, as the upper bound is excluded, so the row with id 1
 * below lands in it.
 */
const partitioned = (columns: string): string[] => [
    `create table t (id int, ${columns}) partition by range (id)`,
    "create table low partition of t for values from (0) to (5)",
];

test.runIf(engines.includes("pgsql"))("a column of partitions starts to be computed, or stops and keeps its values", async () => {
    const computed = await make("pgsql", "computes", partitioned("net int, gross int generated always as (net * 2) stored"));
    const plain = await make("pgsql", "computes_no_more", partitioned("gross int"));
    // Only `net` is given, and the server computes `gross` as 10 * 2 = 20.
    await run(computed, ["insert into t values (1, 10)"]);
    const other = await make("pgsql", "computes_later", partitioned("net int, gross int"));
    // This must come before the next line, which changes `computed`: here it is still the source,
    // with `gross` being computed.
    expect(await makeAlike("pgsql", other, computed)).toEqual([]);
    // `plain` has no `net`, so the column from which `gross` was computed disappears. The value 20
    // must stay as ordinary data, since nothing could compute it again.
    expect(await makeAlike("pgsql", computed, plain)).toEqual([]);
    // Asks the partition itself and not `t`, because that is where the row is stored.
    expect(await within(computed, (ask) => ask({ text: "select id, gross from low" }))).toEqual([["1", "20"]]);
});
