/*
 * Supplies what is needed to try out schema changes on PostgreSQL: SQL that builds a sample
 * database, a list of single changes to it, and a reader that turns a database's schema into
 * comparable text. Each entry of the list pairs a catalog query, which finds the objects of one
 * sort, with functions that make one SQL statement from a row of its result. The row's values line
 * up with the function parameters by position, so a select list and the parameters below it must
 * change together. The reader runs pg_dump and cuts its output into one cleaned text per object.
 */
import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { EngineChanges } from "./engineChanges.ts";

/**
 * The order of statements matters, as each may use only what exists already: next_code() and
 * code_ok() come before the customer table that calls them, and customer_orders before
 * good_customers. That first view selects c.name while grouping by c.id alone, which PostgreSQL
 * accepts only because id is the primary key, so dropping that key must cascade to the view. The
 * final inserts rely on the fresh counters giving ids 1 and 2, which the orders and items then
 * refer to. One mail is null, so "set not null" fails on that column.
 */
const schema = String.raw`
create schema "Back office";
create type mood as enum ('sad', 'ok', 'happy');
create type "Back office"."Level" as enum ('a', 'b', 'c');
create type place as (street text, no int);
create domain email as text check (value like '%@%');
create domain amount as numeric(10,2) default 0 not null;
create sequence ticket start 100;
create function tax(net numeric) returns numeric language sql immutable as 'select net * 0.2';
create function code_ok(c text) returns boolean language sql immutable as 'select length(c) < 50';
create function next_code() returns text language plpgsql as $$ begin return 'C' || nextval('ticket'); end $$;
create function touch() returns trigger language plpgsql as $$ begin new.changed := now(); return new; end $$;
create table customer (id serial primary key, name text not null, mail email, mood mood default 'ok', code text default next_code() check (code_ok(code)), home place, changed timestamptz default now());
create table "Back office"."Person" (id int generated always as identity primary key, "Level" "Back office"."Level" not null default 'a', boss int references "Back office"."Person", salary amount);
create table orders (id bigserial primary key, customer int not null references customer on delete cascade, handled_by int references "Back office"."Person", net numeric(10,2) not null check (net >= 0), gross numeric generated always as (net * 1.2) stored, taxed numeric default tax(100), state mood default 'sad', tags text[] default '{}', during tstzrange, placed date not null default current_date, constraint no_overlap exclude using gist (during with &&));
create table item (orders bigint references orders, no int, product text not null, price amount, primary key (orders, no), constraint cheap check (price < 1000));
create table payment (id int, paid date not null, amount numeric, primary key (id, paid)) partition by range (paid);
create table payment_2025 partition of payment for values from ('2025-01-01') to ('2026-01-01');
create table payment_2026 partition of payment for values from ('2026-01-01') to ('2027-01-01');
create table log (at timestamptz default now(), what text, mood mood);
create table special_log (extra int) inherits (log);
create table staff_note (person int references "Back office"."Person", note text, unique (person, note));
create index on orders (customer);
create index on orders (tax(net));
create index open_orders on orders (placed) where state <> 'happy';
create unique index on customer (lower(name));
create index by_tags on orders using gin (tags);
create view customer_orders as select c.id, c.name, c.mood, count(*) n, sum(o.net) net from customer c left join orders o on o.customer = c.id group by c.id;
create view good_customers as select id, name from customer_orders where mood = 'happy' and n > 0;
create view items as select i.*, o.placed from item i join orders o on o.id = i.orders;
create materialized view per_day as select placed, sum(net) net, tax(sum(net)) tax from orders group by placed;
create unique index on per_day (placed);
create function orders_of(c int) returns setof orders language sql stable as 'select * from orders where customer = c';
create function describe(c customer) returns text language plpgsql stable as $$ begin return c.name || c.mood; end $$;
create procedure close_day(day date) language plpgsql as $$ begin update orders set state = 'happy' where placed = day; end $$;
create aggregate total (numeric) (sfunc = numeric_add, stype = numeric, initcond = '0');
create trigger touch before update on customer for each row execute function touch();
create trigger touch_rich before update of name on customer for each row when (old.name is distinct from new.name) execute function touch();
create rule keep as on delete to log do instead nothing;
create rule to_special as on insert to log where new.what = 'special' do also insert into special_log (what) values (new.what);
alter table staff_note enable row level security;
create policy own_notes on staff_note using (person = 1);
create statistics seen (dependencies) on customer, placed from orders;
comment on table customer is 'who buys';
comment on column customer.name is 'whole name';
comment on view good_customers is 'the best';
comment on constraint cheap on item is 'not more';
insert into customer (name, mail) values ('Ada', 'a@b'), ('Ben', null);
insert into "Back office"."Person" (salary) values (5), (6);
insert into orders (customer, handled_by, net) values (1, 1, 10), (2, 2, 20);
insert into item values (1, 1, 'x', 2), (2, 1, 'y', 3);`;

/**
 * PostgreSQL keeps object ids below 16384 for its own objects, so this leaves what the schema
 * created. Partitions such as payment_2025 are left out and only their parent is changed. The text
 * is pasted into other queries, each of which must call pg_class "c".
 */
const own = "c.oid >= 16384 and not c.relispartition and c.relnamespace <> 'pg_toast'::regnamespace";
/**
 * The cast through regclass quotes a name and adds its schema where needed, as in "Back
 * office"."Person", so the result can be put into a statement as it is.
 */
const tables = `select c.oid::regclass::text from pg_class c where relkind in ('r', 'p') and ${own} order by 1`;
/**
 * Positive numbers exclude system columns such as ctid, and a dropped column stays in the catalog
 * until it is filtered out. Inherited columns are skipped because they must be changed in the
 * parent: special_log gives only "extra", not the three columns it has from log.
 */
const columns = (condition = "true"): string => `
    select c.oid::regclass::text, quote_ident(attname), format_type(atttypid, atttypmod)
    from pg_attribute a join pg_class c on c.oid = attrelid
    where relkind in ('r', 'p') and ${own} and attnum > 0 and not attisdropped and attinhcount = 0 and ${condition}
    order by 1, 2`;
/**
 * The join by conrelid also drops the checks of domains, which belong to no table. The definition
 * is the third value, and only the change of foreign keys uses it.
 */
const constraints = (condition = "true"): string => `
    select conrelid::regclass::text, quote_ident(conname), pg_get_constraintdef(k.oid)
    from pg_constraint k join pg_class c on c.oid = conrelid
    where ${own} and coninhcount = 0 and ${condition}
    order by 1, 2`;
/**
 * The closing semicolon is trimmed because the definition gets wrapped in a subquery. The last
 * condition leaves out the sequence behind an identity column, which depends internally on its
 * table. Sequences of serial columns have an automatic dependency instead and stay, so kind "S"
 * gives ticket and those of customer and orders, but not the one of "Person".
 */
const relations = (kind: string): string => `
    select c.oid::regclass::text, trim(trailing ';' from pg_get_viewdef(c.oid))
    from pg_class c
    where relkind = '${kind}' and ${own} and not exists (select from pg_depend where objid = c.oid and deptype = 'i' and classid = 'pg_class'::regclass and refclassid = 'pg_class'::regclass)
    order by 1`;
/**
 * Each table also has a composite type of its own. Requiring relkind 'c' removes those, so 'c'
 * finds only place, while enums and domains have no pg_class row and pass through the left join.
 */
const types = (kinds: string): string => `
    select t.oid::regtype::text from pg_type t left join pg_class c on c.oid = typrelid
    where t.oid >= 16384 and typtype in (${kinds}) and (c.oid is null or relkind = 'c')
    order by 1`;
/**
 * A domain or an array has a type id of its own, so customer.mail and orders.tags don't match.
 */
const isText = "atttypid in ('text'::regtype, 'varchar'::regtype)";
/**
 * Generated and identity columns are excluded because PostgreSQL refuses to set a default on them.
 * Serial columns remain; they have a default, which is why the change to an identity column drops
 * it in the same statement.
 */
const isNumber = "atttypid in ('int'::regtype, 'bigint'::regtype) and attgenerated = '' and attidentity = ''";

/**
 * The lists overlap on purpose of the queries: a text column gets the changes for all columns and
 * those for text. For foreign keys, the old action is cut from the definition first, since a
 * second one would be a syntax error: "... REFERENCES customer(id) ON DELETE CASCADE" ends up with
 * "on delete set null". The replaced view puts its new column last, the only place where "create
 * or replace view" allows one. Routines exclude aggregates through prokind, and triggers cloned
 * onto partitions are excluded through tgparentid.
 */
const kinds: EngineChanges["kinds"] = [
    {
        of: tables,
        by: [
            (table) => `alter table ${table} add extra integer default 5`,
            (table) => `alter table ${table} add "Note x" varchar(40) not null default 'it''s'`,
            (table) => `alter table ${table} rename to renamed_table`,
            (table) => `drop table ${table} cascade`,
            (table) => `create table brand_new (like ${table} including all)`,
            (table) => `create table heir (more int) inherits (${table})`,
            (table) => `alter table ${table} set schema "Back office"`,
            (table) => `alter table ${table} set (fillfactor = 70)`,
            (table) => `alter table ${table} replica identity full`,
            (table) => `alter table ${table} enable row level security`,
            (table) => `comment on table ${table} is 'it''s new'`,
            (table) => `create view new_view as select *, count(*) over () as counted from ${table}`,
            (table) => `create trigger new_trigger before insert on ${table} for each row execute function touch()`,
            (table) => `create rule new_rule as on insert to ${table} do also delete from log where false`,
        ],
    },
    {
        of: columns(),
        by: [
            (table, column) => `alter table ${table} drop column ${column} cascade`,
            (table, column) => `alter table ${table} rename column ${column} to renamed_column`,
            (table, column) => `alter table ${table} alter ${column} drop default`,
            (table, column) => `alter table ${table} alter ${column} drop not null`,
            (table, column) => `alter table ${table} alter ${column} set not null`,
            (table, column) => `alter table ${table} add check (${column} is not null or true)`,
            (table, column) => `comment on column ${table}.${column} is 'new'`,
            (table, column) => `create index on ${table} (${column} desc)`,
            (table, column) => `create index new_index on ${table} (${column}) where ${column} is not null`,
        ],
    },
    {
        of: columns(isText),
        by: [
            (table, column) => `alter table ${table} alter ${column} type varchar(900)`,
            (table, column) => `alter table ${table} alter ${column} type text collate "C"`,
            (table, column) => `alter table ${table} alter ${column} set default 'other'`,
            (table, column) => `alter table ${table} alter ${column} set storage external`,
        ],
    },
    {
        of: columns(isNumber),
        by: [
            (table, column) => `alter table ${table} alter ${column} type numeric`,
            (table, column) => `alter table ${table} alter ${column} set default 7`,
            (table, column) => `alter table ${table} add foreign key (${column}) references customer on delete cascade`,
            (table, column) => `alter table ${table} alter ${column} drop default, alter ${column} add generated always as identity`,
        ],
    },
    {
        of: constraints(),
        by: [
            (table, name) => `alter table ${table} drop constraint ${name} cascade`,
            (table, name) => `alter table ${table} rename constraint ${name} to given_name`,
        ],
    },
    {
        of: constraints("contype = 'f'"),
        by: [
            (table, name, definition) =>
                `alter table ${table} drop constraint ${name}, add constraint ${name} ${definition!.replace(/ ON DELETE.*/, "")} on delete set null`,
        ],
    },
    {
        of: `select indexrelid::regclass::text from pg_index join pg_class c on c.oid = indexrelid where ${own} order by 1`,
        by: [(index) => `drop index ${index}`, (index) => `alter index ${index} rename to renamed_index`],
    },
    {
        of: relations("v"),
        by: [
            (view) => `drop view ${view} cascade`,
            (view) => `alter view ${view} rename to renamed_view`,
            (view, query) => `create or replace view ${view} as select *, 1 as added from (${query}) x`,
        ],
    },
    { of: relations("m"), by: [(view) => `drop materialized view ${view}`] },
    {
        of: relations("S"),
        by: [
            (sequence) => `alter sequence ${sequence} increment 5 cache 20 cycle`,
            (sequence) => `alter sequence ${sequence} rename to renamed_sequence`,
        ],
    },
    {
        of: "select oid::regprocedure::text from pg_proc where oid >= 16384 and prokind in ('f', 'p') and probin is null order by 1",
        by: [
            (routine) => `drop routine ${routine} cascade`,
            (routine) => `alter routine ${routine} rename to renamed_routine`,
            (routine) => `alter routine ${routine} security definer`,
            (routine) => `alter routine ${routine} set work_mem = 9999`,
        ],
    },
    {
        of: `select quote_ident(tgname), tgrelid::regclass::text from pg_trigger where not tgisinternal and tgparentid = 0 order by 1, 2`,
        by: [
            (trigger, table) => `drop trigger ${trigger} on ${table}`,
            (trigger, table) => `alter table ${table} disable trigger ${trigger}`,
            (trigger, table) => `alter trigger ${trigger} on ${table} rename to renamed_trigger`,
        ],
    },
    {
        of: "select enumtypid::regtype::text, quote_literal(enumlabel) from pg_enum order by 1, 2",
        by: [
            (type, value) => `alter type ${type} add value 'brand new' before ${value}`,
            (type, value) => `alter type ${type} rename value ${value} to 'renamed value'`,
        ],
    },
    { of: types("'e', 'd', 'c'"), by: [(type) => `alter type ${type} rename to renamed_type`] },
    { of: types("'c'"), by: [(type) => `alter type ${type} add attribute more integer`] },
    {
        of: types("'d'"),
        by: [(type) => `alter domain ${type} set default '1'`, (type) => `alter domain ${type} add check (value::text <> 'zz')`],
    },
];

/** No script can change the order of columns. */
function withoutOrder(part: string): string {
    // The head is the first line up to its opening bracket, and the lazy middle group stops at the
    // first line that starts with a closing one. What follows, such as INHERITS, stays in the
    // rest. Without a match all the names are undefined.
    const [, head, columns, rest] = /^(CREATE (?:UNLOGGED )?(?:TABLE|TYPE) .*\(\n)([^]*?)(\n\)[^]*)$/.exec(part) ?? [];
    // The commas go as well, because the last entry has none and would differ after moving. "id
    // integer,\n name text" and "name text,\n id integer" thus give the same lines. The result is
    // for comparing and no longer valid SQL.
    return columns === undefined ? part : `${head}${columns.split(/,?\n/).toSorted().join("\n")}${rest}`;
}

export const pgsqlChanges: EngineChanges = {
    schema,
    kinds,
    async describe({ port, name }) {
        const connection = ["--host=127.0.0.1", `--port=${port}`, "--username=postgres"];
        // Without a shell, the database name needs no quoting. Output above 2 ** 28 bytes (256
        // MiB) rejects the promise, as does a missing pg_dump; Node's default limit would be 1
        // MiB.
        const { stdout } = await promisify(execFile)("pg_dump", [...connection, "--schema-only", name], { maxBuffer: 2 ** 28 });
        // The restrict lines carry a random key for each run, so equal schemas would differ if
        // they stayed. Splitting has to come before the comments are removed, because it finds the
        // objects by their "-- Name:" headers; the lookahead leaves each header with its own part.
        // The first part holds the settings at the top of the dump.
        return stdout
            .replaceAll(/^\\(?:un)?restrict .*$/gm, "")
            .split(/\n\n+(?=--\n-- Name: )/)
            .map((part) => withoutOrder(part.replaceAll(/^--.*$/gm, "").trim()));
    },
};
