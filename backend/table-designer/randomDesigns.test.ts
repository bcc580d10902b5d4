// The designer's law: whatever the user changes, the table is then what was designed, no other value has changed, and triggers, views and
// other tables still work, unless the plan said otherwise.
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { unwrapped } from "../../language/expressions.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { addPart, designOf, draftOf, dropPart, movePart, rebase, setPart, type Draft } from "../../src/table-designer/designDraft.ts";
import { sections, type SectionId } from "../../src/table-designer/sections.ts";
import { databaseServer, onMysql } from "../../tools/databaseServers.ts";
import { openWatchedSessions, type WatchedSessions } from "../../tools/sessionTest.ts";
import type { Target } from "../connections/savedConnection.ts";
import { noOptions, type Column, type Index } from "../metaInfo/schemaModel.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import type { DesignColumn, DesignStep, TableDesign } from "./designTypes.ts";
import { mentions } from "./columnsInSql.ts";
import { createTableDesigner } from "./tableDesigner.ts";

/**
 * Awaited at the top level because `running` must know which servers exist when `test.each`
 * registers the tests. Either one may be undefined. Its engine is then left out both here in the
 * setup and in the tests, while SQLite runs regardless.
 */
const [postgresql, mariadb] = await Promise.all([databaseServer("postgresql"), databaseServer("mariadb")]);
const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
/**
 * `random_designs` doesn't exist until `beforeAll` has created it, so the setup has to connect to
 * another database first. Tests that open a session by its key alone rely on the database named
 * here.
 */
const connections: Record<string, Partial<Target["connection"]>> = {
    pgsql: { engine: "pgsql", host: "127.0.0.1", port: postgresql?.port, user: "postgres", database: "random_designs" },
    mysql: { engine: "mysql", host: "127.0.0.1", port: mariadb?.port, user: "root", database: "random_designs" },
    sqlite: { engine: "sqlite", file: join(folder, "designs.db") },
};
let sessions: WatchedSessions;
beforeAll(async () => {
    sessions = openWatchedSessions(folder, connections);
    // An empty file is a valid SQLite database without tables, so this engine needs no further
    // setup.
    writeFileSync(connections.sqlite!.file!, "");
    // Each pair holds a connection key and a database to connect to meanwhile, since PostgreSQL
    // refuses to drop the database that a session is using. Dropping first clears what an
    // interrupted run has left behind.
    for (const [id, first] of [...(postgresql ? [["pgsql", "postgres"]] : []), ...(mariadb ? [["mysql", "test"]] : [])] as const) {
        const session = await sessions.open(id!, first);
        await session.query("drop database if exists random_designs");
        await session.query("create database random_designs");
        await session.close();
    }
});
// Sessions end before the folder is deleted, because the SQLite file in it is still open until
// then.
afterAll(async () => {
    await sessions.end();
    rmSync(folder, { recursive: true, force: true });
});

interface Words {
    schema: string;
    /** Statements that create a table `t`, followed by those for objects that use it. */
    tables: readonly string[][];
    /**
     * These run before every design, so each must succeed whether or not its object exists. Their
     * order matters: views go before their tables, `line` before the `t` it refers to, and `t`
     * before `other`.
     */
    clear: string[];
    /**
     * Maps a type, spelled exactly as it appears in the design, to a wider one that can hold the
     * same values. A type without an entry stays as it is, so a column that went from `int` to
     * `bigint` isn't widened again.
     */
    wider: Record<string, string>;
    /**
     * The type of new columns, spelled as the server reports it. With another spelling, such as
     * `int` where MariaDB answers `int(11)`, the saved table would seem to differ from the design.
     */
    number: string;
}

/**
 * The rows must suit every table below: `a` is less than `b` in each, `o` has the values 1 and 2
 * that exist in `other`, and the ids 1 and 3 lie below the partition limit of 5 while 7 lies above
 * it. Row 3 has no `c`, so requiring that column meets a missing value, and its text contains a
 * quote. `line` refers to row 3.
 */
const common = {
    clear: [
        "view if exists v",
        "view if exists totals",
        "table if exists line",
        "table if exists t",
        'table if exists "t two"',
        "table if exists other",
    ].map((what) => `drop ${what}`),
    before: ["create table other (x integer primary key)", "insert into other values (1), (2)"],
    rows: "insert into t (id, a, b, c, s, o) values (1, 10, 20, 5, 'one', 1), (3, 11, 21, null, 'it''s', 2), (7, 12, 22, 7, 'x', 1)",
    after: ["create table line (t integer, foreign key (t) references t (id))", "insert into line values (3)"],
};

/** Kinds of columns and indexes that MariaDB doesn't have. */
const mysqlsOwn: string[][] = [
    [
        "create table t (id int primary key, a int, b int, c int default 5 invisible, s varchar(20), o int, total int as (a + b) stored, key by_sum ((a + b) desc, s(3)), key low ((lower(s))), key two ((a * 2), (b * 2)), fulltext key words (s) with parser ngram, key unseen (c) invisible, constraint off check (a > b) not enforced, constraint named check (s <> 'isn''t'), check (b < 1000))",
        "create trigger touched before update on t for each row set new.c = new.c + new.a - old.a",
    ],
    [
        "create table t (row_no bigint unsigned not null auto_increment invisible primary key, id int not null unique, a int, b int default (1 + 2), c int, s varchar(20) character set latin1, o int, j json default (json_object('n', 1)), total int as (j->>'$.n' + a), place point srid 4326, near vector(3), made datetime(3) default current_timestamp(3) on update current_timestamp(3), u varchar(40) default (concat(uuid(), '-')), key tags ((cast(j->'$.tags' as unsigned array)), a), unique key pair ((a + id), b))",
    ],
    [
        "create table t (id int primary key, a int not null, b int, c int, s varchar(20), o int, total int as (a + b), key (a, b desc), check (a < b)) comment 'parts'",
        "alter table line drop foreign key line_ibfk_1",
        "alter table t partition by range (id) (partition low values less than (5) comment 'it''s', partition high values less than maxvalue)",
    ],
];

/**
 * In each entry of `tables`, the first statement creates `t`. The others run after the rows and
 * `line` are there, so they may alter `line` or add rows of their own. All tables need the columns
 * id, a, b, c, s and o, which the common insert fills.
 */
const words: Record<"pgsql" | "mysql" | "sqlite", Words> = {
    sqlite: {
        schema: "",
        clear: common.clear,
        number: "INTEGER",
        wider: { int: "BIGINT", INT: "BIGINT", text: "VARCHAR(99)", TEXT: "VARCHAR(99)" },
        tables: [
            [
                "create table t (id integer primary key autoincrement /* the number */, a int not null, b int, -- more\n c int default 5, s text collate nocase, total int as (a * 2) stored, o integer references other (x), constraint less check (a < b), constraint both unique (a, b) on conflict replace)",
                "create index by_sum on t (a + b, s) where a > 0",
                "create trigger touched after update of c on t begin update line set t = new.id where new.a < new.b and t = old.id; end",
            ],
            [
                "create table t (id int, a int check (a < 100), b int, c int, s text unique, o int, total int as (b + c), foreign key (o) references other (x) on delete cascade)",
                "create unique index ids on t (id)",
            ],
            [
                "create table t (id int not null, a int, b int, c int check (c < a + b), s text default 'it''s; -- x', o int references t (id), total int as (a + b), primary key (id, s)) without rowid",
                "create unique index ids on t (id)",
                "create view totals as select sum(total) as total from t where a > b",
            ],
        ],
    },
    mysql: {
        schema: "",
        clear: ["drop procedure if exists count_up", ...common.clear.map((text) => text.replaceAll('"', "`"))],
        number: onMysql ? "int" : "int(11)",
        wider: { int: "bigint", "int(11)": "bigint(20)", "varchar(20)": "varchar(40)" },
        tables: [
            [
                "create table t (id int auto_increment primary key, a int not null, b int check (b < 1000), c int default 5 comment 'it''s', s varchar(20), total int as (a * 2) stored, o int, constraint less check (a < b), key pair (a, b), constraint to_other foreign key (o) references other (x))",
                "create trigger touched before update on t for each row set new.c = new.c + new.a - old.a",
            ],
            [
                "create table t (id int primary key, a int, b int default (a + 2), c int, s varchar(20) unique, o int, twice int as (a + b) virtual, four int as (twice * 2) stored, key (s(5) desc), key (four))",
            ],
            [
                "create table t (id int primary key, a int unsigned, b int, c int, s varchar(20) character set latin1 collate latin1_bin, o int, j json, made timestamp default current_timestamp on update current_timestamp, total int as (a + b) stored, boss int, key (total), unique key (a, b), constraint own foreign key (boss) references t (id) on delete set null)",
                "create procedure count_up() update t set c = c + 1",
            ],
            ...(onMysql ? mysqlsOwn : []),
        ],
    },
    pgsql: {
        schema: "public",
        clear: ["drop table if exists child", ...common.clear],
        number: "integer",
        wider: { integer: "bigint" },
        tables: [
            [
                'create table t (id serial primary key, a int not null, b int, c int default 5, s text, total int generated always as (a * 2) stored, o int references other, "Upper case" int, constraint less check (a < b), constraint pair unique (a, b))',
                "create index by_sum on t ((a + b), lower(s)) where a > 0",
                "comment on column t.a is 'it''s'",
                "grant select (total) on t to public",
                "create or replace function touch() returns trigger language plpgsql as $$ begin new.c := new.c + new.a - old.a; return new; end $$",
                "create trigger touched before update on t for each row execute function touch()",
            ],
            [
                'create table t (id int primary key, a int, b int, c int, s text unique, o int, "userId" int, userid int, virt int generated always as (b + c) virtual)',
            ],
            [
                "create table t (id bigint generated by default as identity (start with 100) primary key, a int, b int, c smallint check (c < a + b), s varchar(20) collate \"C\" not null default '-', o int, total int generated always as (a + b) stored, boss bigint references t on delete set null, unique nulls not distinct (a, b))",
                "create unique index on t (total) include (s) where (b > 0)",
                "create index on t using brin (c)",
            ],
            [
                "create table t (id int primary key, a int not null, b int, c int default 5, s text, o int references other, total int generated always as (a + b) stored, constraint less check (a < b)) partition by range (id); create table low partition of t for values from (0) to (5); create table high partition of t default",
                "create index by_two on t (a, b desc)",
            ],
            [
                "create table t (id int primary key, a int check (a < 100), b int, c int default 5, s text, o int, exclude using btree (s with =), exclude using gist (int4range(id, id + 1) with &&) where (b > 0))",
                "create table child (extra int) inherits (t)",
                "insert into child (id, a, b) values (9, 1, 2)",
            ],
        ],
    },
};

/** Returns random-looking numbers that are the same for the same seed. */
function randomFrom(seed: number): (below: number) => number {
    // The product may exceed 32 bits, but the bitwise operators in the first call reduce it. A
    // design can be repeated only if the calls come in the same order with the same limits, so an
    // additional draw changes everything that follows it for that seed.
    let state = seed * 2654435761;
    return (below) => {
        state = (Math.imul(state ^ (state >>> 15), 2246822519) + 0x9e3779b9) >>> 0;
        // `^` gives a signed number, and without `>>> 0` a negative one would leave a negative
        // remainder, which is no valid index. `below` must be at least 1, as a remainder of 0 is
        // NaN.
        return ((state ^ (state >>> 13)) >>> 0) % below;
    };
}

/**
 * Nullable and without a default, so it can be added to a table that already has rows.
 */
const column = (name: string, type: string): Column => ({
    name,
    type,
    nullable: true,
    value: { from: "nothing" },
    comment: "",
    options: noOptions,
});

/** Changes a draft as a user might do in the window, and returns a description of the change. */
function changeAnything(engine: "pgsql" | "mysql" | "sqlite", draft: Draft, random: (below: number) => number): [Draft, string] {
    const pick = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
    // Dropped columns stay in the draft with a mark. They are filtered out here so that no change
    // is made to a column that is going away.
    const live = draft.columns.filter(({ isDropped }) => !isDropped);
    const row = pick(live.filter(({ id }) => id !== "boss"));
    // The name of a dropped column counts as free. If `b` has been dropped while a, c and s
    // remain, the list is b, net, the sum, and the next new column is called `b` again. The plan
    // must then not confuse it with the old one.
    const free = ["a", "b", "c", "s", "net", "the sum"].filter((name) => !live.some(({ now }) => now.name === name));
    const set = (now: Partial<Column>, what: string): [Draft, string] => [
        setPart(draft, "columns", row.id, { ...row.now, ...now }),
        `${row.now.name}: ${what}`,
    ];
    // Enters text through the `write` function of the section's own cell, so the test covers how
    // typed text is understood and doesn't build the parts itself. `around` is needed for rows
    // that were just added, because `draft` doesn't contain them yet.
    const type = (section: SectionId, title: string, id: string, text: string, around = draft): Draft => {
        const cell = sections[section].cells(engine, around).find((other) => other.title === title)!;
        const entry = sections[section].entries(around).find((other) => other.row.id === id)!;
        return cell.write!({ draft: around, engine, tables: [] }, entry, text);
    };
    // Columns that can serve in a check, an index or an expression. The ids are compared rather
    // than the names, since an earlier change may have renamed the column. Computed columns are
    // left out, so a new expression never refers to one and no cycle can arise.
    const numbers = live.filter(
        ({ id, now }) =>
            !["o", "id", "boss"].includes(id)
            && /^(?:big|small)?int/i.test(now.type)
            && !["expression", "identity"].includes(now.value.from),
    );
    // Both are drawn whatever the change will be, and they may be the same column.
    const [one, two] = [pick(numbers), pick(numbers)];
    const written = (name: string): string => nameInSql(engine, name);
    // The numbers 14 and 18 have no case of their own and reach the default. Changes with several
    // cases are more frequent: a rename has 3 chances in 19, a new column 2.
    switch (random(19)) {
        case 0:
        case 1:
        case 2:
            return free.length > 0 ? set({ name: pick(free) }, "renamed") : [draft, "nothing"];
        // Swapping `a` and `b` first gives both rows the name `b`, then gives the second one `a`.
        // The draft between the two steps is never planned. A direct rename in the database would
        // collide, so the plan has to find a way around that. If both picks are the same column,
        // the draft stays unchanged.
        case 3: {
            const other = pick(live.filter(({ id }) => id !== "boss"));
            const first = setPart(draft, "columns", row.id, { ...row.now, name: other.now.name });
            const both = other === row ? draft : setPart(first, "columns", other.id, { ...other.now, name: row.now.name });
            return [both, `${row.now.name} and ${other.now.name} change names`];
        }
        case 4:
        case 5: {
            // PostgreSQL and SQLite can add columns only at the end. For MySQL the place ranges
            // from 0, before the first column, to the length of the list, after the last.
            const place = engine === "mysql" ? random(draft.columns.length + 1) : Infinity;
            return free.length > 0
                ? [addPart(draft, "columns", column(free[0]!, words[engine].number), place).draft, `${free[0]} is new`]
                : [draft, "nothing"];
        }
        case 6:
            // The original `id` must survive: `line` refers to it, and the checks after the save
            // look for the column whose `was` is `id`.
            return row.before && row.id === "id" ? [draft, "nothing"] : [dropPart(draft, "columns", row.id), `${row.now.name} dropped`];
        case 7:
        case 8: {
            const wider = words[engine].wider[row.now.type];
            // `id` and `o` take part in foreign keys, where a type that differs from the other
            // side could be refused. A computed column has its type tied to its expression.
            return wider && row.now.value.from !== "expression" && row.id !== "id" && row.id !== "o"
                ? set({ type: wider }, wider)
                : [draft, "nothing"];
        }
        case 9:
            // SQLite stores no comments for columns.
            return engine === "sqlite" ? [draft, "nothing"] : set({ comment: "more" }, "comment");
        case 10: {
            // The condition allows NULL and rejects only -1, a value that none of the inserted
            // rows has. Existing rows therefore meet it, even in a new column, where they have no
            // value.
            const added = sections.checks.add(draft);
            const name = written(one.now.name);
            // The expression as the server writes it.
            const text =
                engine === "pgsql"
                    ? `((${name} IS NULL) OR (${name} <> '-1'::integer))`
                    : engine === "mysql" && onMysql
                      ? `((${name} is null) or (${name} <> -(1)))`
                      : `${name} is null or ${name} <> -1`;
            return [type("checks", "Each row must meet", added.id, text, added.draft), `check ${text}`];
        }
        case 11: {
            const added = sections.indexes.add(draft);
            // The column is named once if both picks are the same, since servers refuse an index
            // that lists a column twice. With `a` and `b` the text is `a, b desc`.
            const text = `${written(one.now.name)}${one === two ? "" : `, ${written(two.now.name)} desc`}`;
            return [type("indexes", "Columns", added.id, text, added.draft), `index ${text}`];
        }
        case 15:
            // A column of the primary key always needs a value.
            return row.now.value.from === "expression" || ["id", "s", "row_no"].includes(row.id)
                ? [draft, "nothing"]
                : set({ nullable: !row.now.nullable }, row.now.nullable ? "required" : "not required");
        case 16:
            // An empty text removes the default, while 7 sets one.
            return [type("columns", "Default", one.id, random(2) === 0 ? "7" : ""), `${one.now.name}: another default`];
        case 17: {
            const computed = live.find(({ now }) => now.value.from === "expression");
            // Clearing the expression makes it an ordinary column. It isn't counted as computed
            // anew later, so its values are compared and must have survived.
            return computed ? [type("columns", "Default", computed.id, ""), `${computed.now.name} keeps its values`] : [draft, "nothing"];
        }
        case 13: {
            const computed = live.find(({ now }) => now.value.from === "expression");
            if (!computed) {
                return [draft, "nothing"];
            }
            // The ending `+ 1` has a second purpose: `isComputedAnew` recognizes by it that the
            // values of this column are meant to change. Another form of expression here needs a
            // change there as well. `stored` is carried over so that only the expression differs.
            const text = `as (${written(one.now.name)} + 1)${computed.now.value.from === "expression" && computed.now.value.stored ? " stored" : ""}`;
            return [type("columns", "Default", computed.id, text), `${computed.now.name} ${text}`];
        }
        case 12: {
            // Skips the primary key, but a unique index or constraint can be dropped.
            const index = draft.indexes.find(({ now, isDropped }) => now.role !== "primary key" && !isDropped);
            return index ? [dropPart(draft, "indexes", index.id), `index ${(index.now as Index).name} dropped`] : [draft, "nothing"];
        }
        default:
            // Only MySQL can move columns, and it does so in about half of these cases. The new
            // table name contains a space, so every statement that forgets to quote it fails.
            return engine === "mysql" && random(2) === 0
                ? [movePart(draft, "columns", row.id, random(draft.columns.length)), `${row.now.name} moved`]
                : [{ ...draft, name: "t two" }, "table renamed"];
    }
}

/** Ignores generated names, the order of parts, and quotes, which are up to the server. */
const settled = (engine: EngineId, design: TableDesign): string[] => {
    // The replacer removes `name` and `named` at any depth, and sorting makes the order
    // irrelevant. Two indexes that differ only in name become equal texts, yet both stay in the
    // list, so a lost one is still noticed.
    const sorted = (parts: readonly object[]): string[] =>
        parts
            .map((part) => JSON.stringify(part, (key, value: unknown) => (key === "named" || key === "name" ? undefined : value)))
            .map((text) => (engine === "mysql" ? text.replaceAll("`", "") : text))
            .toSorted();
    const { definition: _definition, "partition by": _partitionBy, ...options } = design.options;
    // Columns are not sorted, unlike the other parts, because their order belongs to the design.
    // Their names are kept as well. `was` is left out, as it tells where a column came from and
    // not what the table is like now.
    const all = {
        ...design,
        options,
        columns: design.columns.map(({ was: _was, value, ...rest }) => ({
            ...rest,
            value: value.from === "expression" ? { ...value, expression: unwrapped(engine, value.expression.replaceAll("`", "")) } : value,
        })),
        indexes: sorted(design.indexes),
        foreignKeys: sorted(design.foreignKeys),
        checks: sorted(design.checks),
    };
    // One line for each value lets the test find the first difference and show just the lines
    // around it.
    return JSON.stringify(all, null, 1).split("\n");
};

const call = () => ({ signal: new AbortController().signal, send: async () => {} });

/** Set DESIGNS and SEED to search for faults with more designs, or with others. */
const count = Number(process.env.DESIGNS ?? 20);
/**
 * Faults begin with their seed. For a fault of seed 57, SEED=57 with DESIGNS=1 repeats that design
 * alone.
 */
const first = Number(process.env.SEED ?? 1);

const running = [...(postgresql ? (["pgsql"] as const) : []), ...(mariadb ? (["mysql"] as const) : []), "sqlite" as const];
test.each(running)(
    "%s: after any save, the table is what was designed, and nothing else has changed",
    { timeout: 600_000 },
    async (engine) => {
        const session = await sessions.open(engine);
        const reader = await sessions.open(engine, undefined, undefined, { takesSeveral: true });
        const designer = createTableDesigner({
            // Hands out the two shared sessions instead of new ones. `close` does nothing, because
            // the designer may close what it has opened, and the test goes on using the same
            // sessions for its own queries and the next design.
            open: async (_connection, _database, _signal, more): Promise<BackendSession> => ({
                ...(more?.takesSeveral ? reader : session),
                close: async () => {},
            }),
            targetOf: async (id) => ({ connection: { id, engine: engine as EngineId, name: id, ...connections[id] }, secrets: {} }),
            metaInfo: { restructured() {} },
        });
        const { schema, clear, tables } = words[engine];
        const place = { connection: engine, schema, name: "t" };
        const refused: string[] = [];
        let saved = 0;
        const faults: string[] = [];
        for (let seed = first; seed < first + count; seed++) {
            // A generator for each seed makes every design independent of those before it, so it
            // can be repeated without them.
            const random = randomFrom(seed);
            const table = tables[random(tables.length)]!;
            // The view reads `a` and `s`, so renaming, dropping or widening one of them also
            // concerns the view.
            const hasView = random(2) === 0;
            for (const text of [
                ...clear,
                ...common.before,
                table[0]!,
                common.rows,
                ...common.after,
                ...table.slice(1),
                ...(hasView ? ["create view v as select a, s from t"] : []),
            ]) {
                await session.query(text);
            }
            const { design: before } = await designer.read.lasting(call(), place);
            let draft = draftOf(before!);
            const did: string[] = [];
            // One to four changes, each applied to the draft that the previous one returned.
            for (let left = 1 + random(4); left > 0; left--) {
                const [next, what] = changeAnything(engine, draft, random);
                draft = next;
                did.push(what);
            }
            const after = designOf(draft, engine);
            // Collects faults instead of throwing, so one bad design doesn't hide those after it.
            const fault = (what: string, more: unknown = ""): void => {
                faults.push(`${seed}: ${did.join(", ")}: ${what} ${typeof more === "string" ? more : JSON.stringify(more)}`);
            };
            const planned = async (design: TableDesign, from = before) => designer.plan.lasting(call(), place, from, design);
            // A refused plan becomes its message. From here on, a string in `steps` means that
            // there is no plan.
            const steps = await planned(after).catch((error: Error) => error.message);
            // Moves the draft onto a fresh copy of the same table, as if it had been read again.
            // Since nothing has changed there, the plan must be the same statement by statement,
            // or be refused with the same message.
            const again = designOf(rebase(draft, structuredClone(before!), engine), engine);
            const sql = typeof steps === "string" ? steps : steps.map((step) => step.sql);
            const same = await planned(again).then(
                (others) => others.map((step) => step.sql),
                (error: Error) => error.message,
            );
            if (JSON.stringify(same) !== JSON.stringify(sql)) {
                fault("another plan after the table was read again", [sql, same]);
                continue;
            }
            if (typeof steps === "string") {
                refused.push(steps);
                continue;
            }
            // The plan itself foresees that the existing rows won't fit, as `missingValues`
            // reports. Saving isn't tried, and the design counts as refused.
            if (steps.some(({ fails }) => fails)) {
                refused.push(steps.find(({ fails }) => fails)!.fails!);
                continue;
            }
            const path = (name: string): string => pathInSql(engine, schema, name);
            const name = (text: string): string => nameInSql(engine, text);
            // Relies on the wording of `droppedColumnLoss`. If the sentence changes there, lost
            // columns are no longer recognized here and are reported as faults.
            const isLost = ({ was }: DesignColumn): boolean => steps.some(({ loses }) => loses?.includes(`${was} has values`));
            // Tells whether a column's values may differ after the save: it is new, its loss was
            // announced, or its expression gives other results.
            const isOther = (own: DesignColumn): boolean =>
                own.was === undefined || isLost(own) || (own.value.from === "expression" && isComputedAnew(own.value.expression));
            // Works together with `isOther` to follow expressions through other columns. With
            // `twice` set to `a + 1` and `four` computed as `twice * 2`, `four` mentions `twice`,
            // which is computed anew, so neither is compared. This ends because expressions don't
            // form cycles.
            const isComputedAnew = (expression: string): boolean =>
                expression.endsWith("+ 1") || after.columns.some((own) => mentions(engine, expression, own.name) && isOther(own));
            const kept = after.columns.filter((own) => !isOther(own));
            // Sorts by every selected column, by position: three names give `order by 1, 2, 3`.
            // The rows can then be compared whatever order the server stores them in, and renamed
            // columns don't affect the sorting.
            const valuesOf = (table: string, names: string[]) =>
                session.rows(
                    `select ${names.map(name).join(", ")} from ${path(table)} order by ${names.map((_, at) => at + 1).join(", ")}`,
                );
            // Must be read before the save, under the old names. Afterwards the same columns are
            // read in the same order under their new names: if `a` and `b` have changed names, 10,
            // 11, 12 come from `a` now and from `b` then.
            const old = await valuesOf(
                "t",
                kept.map(({ was }) => was!),
            );
            const save = (from: TableDesign, design: TableDesign, shown: readonly DesignStep[]) =>
                designer.save.lasting(
                    call(),
                    place,
                    from,
                    design,
                    shown.map((step) => step.sql),
                );
            /** Only the server notices an unknown type or a taken name, and MySQL has already made some changes by then. */
            const saveAfterMistake = async () => {
                // Together with the condition at the call, seeds 6, 12 and 18 try the taken name
                // `line`, and seeds 3, 9 and 15 an unknown type.
                const isTaken = seed % 2 === 0;
                const wrong = isTaken ? { ...draft, name: "line" } : addPart(draft, "columns", column("wrong", "no_such_type")).draft;
                const first = await planned(designOf(wrong, engine));
                const refused = await save(before!, designOf(wrong, engine), first);
                const now = refused.read.design!;
                // The table may be halfway between the two designs. The steps already done are
                // passed on so that the draft can be matched to the table as it is now, and the
                // rest is planned from there.
                const left = rebase(wrong, now, engine, first.slice(0, refused.is === "refused" ? refused.done : 0));
                // Takes back only the mistake. The user's other changes stay in the draft and must
                // still arrive in the table.
                const right = isTaken
                    ? { ...left, name: draft.name }
                    : dropPart(left, "columns", left.columns.find((row) => row.now.name === "wrong")!.id);
                return save(now, designOf(right, engine), await planned(designOf(right, engine), now));
            };
            const done = await (engine === "mysql" && seed % 3 === 0 ? saveAfterMistake() : save(before!, after, steps));
            if (done.is !== "saved") {
                // The save reports what it would break and changes nothing.
                const isTold =
                    done.is === "refused"
                    && /^error in view \w+ after drop column|^(?:The view|A foreign key of) [\w ]+ would stop working|PRIMARY KEY missing|needed in a foreign key|Foreign key constraint is incorrectly formed|can refer only to generated columns defined prior to it|is referring to uninitialized field|^Statement is unsafe/.test(
                        done.why,
                    );
                if (isTold) {
                    refused.push(done.why);
                } else {
                    fault(done.is, { ...done, read: undefined, steps });
                }
                // Nothing was saved, so there is no new table to compare.
                continue;
            }
            const now = await valuesOf(
                after.name,
                kept.map(({ name }) => name),
            );
            if (JSON.stringify(now) !== JSON.stringify(old)) {
                fault("other values", [old, now, sql]);
            }
            // A recreated column comes last, as the plan says.
            const isLast = steps.some(({ costs }) => costs?.includes("becomes the last column"));
            // Both designs are sorted by column name in that case, because the position of the
            // recreated column can't match. Otherwise a wrong order counts as a difference.
            const [wanted, there] = [after, done.read.design!].map((design) =>
                settled(
                    engine,
                    isLast ? { ...design, columns: design.columns.toSorted((one, other) => (one.name < other.name ? -1 : 1)) } : design,
                ),
            );
            const other = wanted!.findIndex((line, at) => line !== there![at]);
            if (other >= 0 || wanted!.length !== there!.length) {
                fault("another design", [
                    wanted!.slice(Math.max(0, other - 3), other + 3),
                    there!.slice(Math.max(0, other - 3), other + 3),
                    sql,
                ]);
            }
            // The column may have a new name by now, so it is found by its old one.
            const id = name(after.columns.find(({ was }) => was === "id")!.name);
            // Setting the id to itself changes no value but makes row triggers run, and these fail
            // if they refer to a column that is gone. The insert makes the server look up row 3
            // through the foreign key.
            const uses = [
                `update ${path(after.name)} set ${id} = ${id} where ${id} = 3`,
                ...(hasView ? [`select * from ${path("v")}`] : []),
                `insert into ${path("line")} values (3)`,
            ];
            for (const use of uses) {
                const why = await session.query(use).then(
                    () => undefined,
                    (error: Error) => error.message,
                );
                // An object that stops working is acceptable only if a step has announced it in
                // `breaks`.
                if (why && !steps.some(({ breaks }) => breaks)) {
                    fault(`${use} doesn't work any more`, [why, sql]);
                }
            }
            saved++;
        }
        // Shows at most eight faults to keep the output readable. Any fault at all makes the test
        // fail.
        expect(faults.slice(0, 8)).toEqual([]);
        // Some designs aren't valid tables, or are refused because something is in the way.
        expect(saved, JSON.stringify(refused)).toBeGreaterThan(count * 0.7);
    },
);
